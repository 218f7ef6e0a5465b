/** The groups of protocols to which users can add their own. The practice knows them by these IDs; the keys are those of their names. */
export const ownProtocolGroups = { Mastitis: '627A201E-7056-4D42-A178-C3BCCD88584C', DryOff: 'D663D166-B604-4B64-8BE3-F1AD5880DF31' } as const
