/**
 * The six kinds of items in the inbox, in the order in which their flags count: an item with two of them is of the first kind.
 * `type` and `column` are those of its row, `word` chooses the kind in the inbox, `counter` counts its open items.
 */
export const alertKinds = [
  { type: 1, flag: 'IsAlert', column: 'IsAlert', word: 'ALE', counter: 'AlertAlerts', label: 'Alerts', expiry: 'AlertExpiration', route: '#AlertAlerts' },
  { type: 2, flag: 'IsLabResult', column: 'IsLab', word: 'LAB', counter: 'Labs', label: 'LabResults', expiry: 'LabExpiration', route: '#LabResults' },
  { type: 3, flag: 'IsPrescription', column: 'IsPre', word: 'PRE', counter: 'Pres', label: 'Prescriptions', expiry: 'PreExpiration', route: '#Prescriptions' },
  { type: 4, flag: 'IsOpportunity', column: 'IsOpp', word: 'OPP', counter: 'Opps', label: 'Opportunities', expiry: 'AlertExpiration', route: null },
  { type: 5, flag: 'IsTreatment', column: 'IsTre', word: 'TAA', counter: 'Treatments', label: 'Treatments', expiry: 'AlertExpiration', route: null },
  { type: 6, flag: 'IsDocument', column: 'IsDoc', word: 'DOC', counter: 'Documents', label: 'Documents', expiry: null, route: '#Documents' },
] as const

export type AlertKind = (typeof alertKinds)[number]

/** The kinds of herd alerts that have a screen of their own, by the practice's IDs. */
export const alertTypes = { ICSCC: '6F5F0A00-94D4-4676-811A-3EAE2BC43B74' } as const
