/** The feature modules and the numbers under which the practice switches them on and off. */
export const solutions = {
  GeneralNotes: 1, TCM: 2, Mobility: 3, Fertility: 4, DDS: 5, Lameness: 6, BCS: 7, VetTech: 8, DeliveryNotes: 9, Prescriptions: 10, MedicineCupboard: 11,
  Treatments: 12, HeightsWeights: 13, Alerts: 14, Animals: 15, HeatService: 16, PracticeProducts: 17, LabTests: 18, GBPractices: 19,
  Vanthe: 20, FeedStore: 21, FarmDynamic: 22, ExDxTxPx: 23, BeefFertility: 24, CalfWatch: 25, Dorvex: 26, Udder: 27, CalfHealth: 28,
  TaskSummary: 29, ManagementGroups: 30, PracticeCalendar: 31, Tasks: 32, DataCentre: 33, FarmEvents: 34, DocumentManagement: 35, Insights: 36,
  API: 37, Reporting: 38, AMUReporting: 39, MedicineInbox: 40, MedicinePurchases: 41, FarmerDocumentInbox: 42, AnimalHistory: 43, LabReports: 44,
  DataPermissions: 45, ClientGroups: 46, PracticeAdmin: 47, BrisvoAdmin: 48, UserAdmin: 49, ClientAdmin: 50, InsightsAdmin: 51, BrisvoUsers: 52,
  PracticeEdit: 53, PregRate: 54, VetSpend: 55, FarmSummary: 56, BCMS: 57, ReportCentre: 58, NewBeefFertility: 59, BackFat: 60,
  InternationalMobility: 66, DiagnosisTreatments: 69, NewDeliveryNotes: 73, ComfortHygiene: 75, StandingIndex: 79, InternationalComfortHygiene: 80,
  RumenFillAndManure: 81, OperatorDeliveryNote: 86, FrenchDeliveryNotes: 87, CommunicatorDeliveryNote: 91, AdvisorDeliveryNote: 92, AdvocateDeliveryNote: 93,
  LabelPrinting: 94, ReenableFastTap: 97, SyndromicSurveillance: 98, SyndromicSurveillanceTreatments: 101, TreatmentTracker: 114,
} as const
