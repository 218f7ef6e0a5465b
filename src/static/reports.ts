/** The documents that the app writes, by the numbers under which they are known. */
export const reportType = {
  Mobility: 0, Lameness: 1, Dermatitis: 2, Client: 3, Fertility: 4, GeneralNotes: 5, BCS: 6, TCM: 7, Prescription: 8, VetTech: 9, Treatment: 10, HeightsWeights: 11,
  HeatService: 12, DeliveryNote: 13, Summary: 14, DeliveryNoteScript: 15, FarmDynamic: 16, ExDxTxPx: 17, CalfWatch: 18, LabSubmission: 19, LabResult: 20, CalfHealth: 21,
  BackFat: 22, Udder: 23, UdderFarm: 24, InternationalMobility: 25, DiagnosisTreatment: 26, AlertDocument: 27, NewPrescription: 28, MedicineBook: 29, NewDeliveryNote: 30,
  StandingIndex: 31, SyndromicSurveillance: 32, ConsentForm: 33, BeefFertility: 34,
} as const
