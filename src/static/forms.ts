/** The forms that record data during a visit, by the numbers under which records keep them. */
export const DataEntryFormTypes = {
  GeneralNotes: 0,
  Mobility: 2,
  HeightsWeights: 3,
  Treatments: 4,
  Dermatitis: 5,
  BCS: 6,
  Lameness: 7,
  LabSamples: 8,
  Fertility: 9,
  Billing: 11,
  TCM: 12,
  MedicineCupboard: 13,
  VetTech: 15,
  HeatService: 16,
  ExDxTxPx: 23,
  Animal: 24,
  FarmDynamic: 25,
  BeefFertility: 26,
  CalfWatch: 27,
  Udder: 28,
  DN_Product: 29,
  DN_Advice: 30,
  CalfHealth: 31,
  NewBeefFertility: 32,
  BackFat: 33,
  UdderFarm: 34,
  UdderFarm_Task: 35,
  InternationalMobility: 36,
  DiagnosisTreatments: 37,
  StandingIndex: 38,
  LabCase: 39,
  DeliveryNote: 40,
  SyndromicSurveillance: 41,
  TreatmentTracker: 42,
} as const

/** What the list also names, but nobody fills in for a visit: other records, and the parts of delivery notes. */
type Besides = 'LabSamples' | 'MedicineCupboard' | 'Animal' | 'UdderFarm_Task' | 'DeliveryNote' | 'Billing' | 'DN_Product' | 'DN_Advice'

/** The numbers of the forms. In a table that is typed by them, the compiler asks a new form for its line. */
export type FormType = (typeof DataEntryFormTypes)[Exclude<keyof typeof DataEntryFormTypes, Besides>]

/** Forms with one score for each animal: of two that were given without knowing of each other, the practice keeps one. */
export const scoringForms: ReadonlySet<number> = new Set([
  DataEntryFormTypes.BCS,
  DataEntryFormTypes.Mobility,
  DataEntryFormTypes.InternationalMobility,
  DataEntryFormTypes.BackFat,
])

/** What farmers give has reports of its own: those of the vets leave it out. */
export const farmersForms: ReadonlySet<number> = new Set([DataEntryFormTypes.Treatments, DataEntryFormTypes.UdderFarm])

/** The name of each form, at the place of its number. Delivery notes store it, whatever the language. */
export const DataEntryFormTypeNames = [
  'General Notes',
  'Diagnosis',
  'Mobility',
  'Heights and Weights',
  'Treatments',
  'Dermatitis',
  'BCS',
  'Hoof Trimming',
  'Lab Samples',
  'Fertility',
  'Other',
  'Billing',
  'TCM',
  'Medicine Cupboard',
  'Prescription',
  'Vet Tech',
  'Breeding Events',
  'Calving Date',
  'Ketosis Milk',
  'Ketosis Blood',
  'Management ID',
  'Dry Off',
  'Examination',
  'ExDxTxPx',
  'Animal',
  'Hoof Trimming',
  'Beef Fertility',
  'Calf Watch',
  'Marisane Udder Health Management',
  'Delivery Note Product',
  'Delivery Note Advice',
  'Calf Health',
  'Beef Fertility',
  'Back Fat',
  'Marisane Udder Health Management',
  'Marisane Udder Health Management',
  'International Mobility',
  'Diagnosis and Treatments',
  'Comfort and Hygiene Scoring',
  'Lab Case',
  'Delivery Note',
  'Syndromic Surveillance',
  'Treatment Tracker',
] as const satisfies Readonly<Record<FormType, string>>
