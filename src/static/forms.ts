/** The forms that record data during a visit, by the numbers under which records keep them. */
export const DataEntryFormTypes = {
  GeneralNotes: 0, Mobility: 2, HeightsWeights: 3, Treatments: 4, Dermatitis: 5, BCS: 6, Lameness: 7, Fertility: 9, TCM: 12, MedicineCupboard: 13, VetTech: 15,
  HeatService: 16, ExDxTxPx: 23, Animal: 24, FarmDynamic: 25, BeefFertility: 26, CalfWatch: 27, Udder: 28, CalfHealth: 31, NewBeefFertility: 32, BackFat: 33,
  UdderFarm: 34, UdderFarm_Task: 35, InternationalMobility: 36, DiagnosisTreatments: 37, StandingIndex: 38, LabCase: 39, DeliveryNote: 40, SyndromicSurveillance: 41, TreatmentTracker: 42,
} as const

/** Forms with one score for each animal: of two that were given without knowing of each other, the practice keeps one. */
export const scoringForms: ReadonlySet<number> = new Set([DataEntryFormTypes.BCS, DataEntryFormTypes.Mobility, DataEntryFormTypes.InternationalMobility, DataEntryFormTypes.BackFat])

/** The name of each form, at the place of its number. */
export const DataEntryFormTypeNames = [
  'General Notes', 'Diagnosis', 'Mobility', 'Heights and Weights', 'Treatments', 'Dermatitis', 'BCS', 'Hoof Trimming', 'Lab Samples', 'Fertility', 'Other', 'Billing', 'TCM',
  'Medicine Cupboard', 'Prescription', 'Vet Tech', 'Breeding Events', 'Calving Date', 'Ketosis Milk', 'Ketosis Blood', 'Management ID', 'Dry Off', 'Examination', 'ExDxTxPx',
  'Animal', 'Hoof Trimming', 'Beef Fertility', 'Calf Watch', 'Marisane Udder Health Management', 'Delivery Note Product', 'Delivery Note Advice', 'Calf Health', 'Beef Fertility',
  'Back Fat', 'Marisane Udder Health Management', 'Marisane Udder Health Management', 'International Mobility', 'Diagnosis and Treatments', 'Comfort and Hygiene Scoring',
  'Lab Case', 'Delivery Note', 'Syndromic Surveillance', 'Treatment Tracker',
] as const
