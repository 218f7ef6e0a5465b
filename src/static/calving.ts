import type { Option } from './options'

/** How much help the calving needed. */
export const calvingCodes: readonly Option[] = [
  { value: '', keyValue: 'CalvingCodeNoInformation' },
  { value: '0 - No Assistance', keyValue: '0NoAssistance' },
  { value: '1 - Slight Assistance', keyValue: '1SlightAssistance' },
  { value: '2 - Calving Aid Slight Assistance', keyValue: '2CalvingAidSlightAssistance' },
  { value: '3 - Calving Aid Heavy Assistance', keyValue: '3CalvingAidHeavyAssistance' },
  { value: '4 - Vet Assisted - No Caesarean', keyValue: '4VetAssistedNoCaesarean' },
  { value: '5 - Vet Assisted - Caesarean', keyValue: '5VetAssistedCaesarean' },
]

/** How the cow came through the calving. */
export const cowHealthOptions: readonly Option[] = [
  { value: '', keyValue: 'CowHealthNoInformation' },
  { value: 'Abortion', keyValue: 'Abortion' },
  { value: 'Downer cow', keyValue: 'DownerCow' },
  { value: 'Healthy', keyValue: 'Healthy' },
  { value: 'Hurt at calving (nerve damage)', keyValue: 'HurtAtCalvingNerveDamage' },
  { value: 'Lazy Calving', keyValue: 'LazyCalving' },
  { value: 'Milk fever', keyValue: 'MilkFever' },
  { value: 'Prolapsed uterus (calfbed out)', keyValue: 'ProlapsedUterusCalfbedOut' },
  { value: 'Prolapsed vagina (reed out)', keyValue: 'ProlapsedVaginaReedOut' },
  { value: 'Retained placenta', keyValue: 'RetainedPlacenta' },
  { value: 'Sickness (other reason)', keyValue: 'SicknessOtherReason' },
  { value: 'Twins', keyValue: 'Twins' },
  { value: 'Twisted calfbed', keyValue: 'TwistedCalfbed' },
  { value: 'Vaginal tearing', keyValue: 'VaginalTearing' },
]

/** How the calf came through its first weeks. */
export const calfHealthOptions: readonly Option[] = [
  { value: '', keyValue: 'CalfHealthNoInformation' },
  { value: 'Abortion', keyValue: 'Abortion' },
  { value: 'Born alive but died within 24 hrs', keyValue: 'BornAliveButDiedWithin24Hrs' },
  { value: 'Born dead / still born', keyValue: 'BornDeadStillBorn' },
  { value: 'Deformed - otherwise healthy', keyValue: 'DeformedOtherwiseHealthy' },
  { value: 'Deformed (severe) - died/euthanased', keyValue: 'DeformedSevereDiedEuthanased' },
  { value: 'Died between 24 hrs and 3 days', keyValue: 'DiedBetween24HrsAnd3Days' },
  { value: 'Died between days 3 and 7 (or tagging)', keyValue: 'DiedBetweenDays3And7OrTagging' },
  { value: 'Died between 1 week and 4 weeks', keyValue: 'DiedBetween1WeekAnd4Weeks' },
  { value: 'Died between 4 weeks and weaning', keyValue: 'DiedBetween4WeeksAndWeaning' },
  { value: 'Healthy', keyValue: 'Healthy' },
  { value: 'Required medical attention at <3 days old', keyValue: 'RequiredMedicalAttentionAtGT3DaysOld' },
  { value: 'Treated for acidosis', keyValue: 'TreatedForAcidosis' },
  { value: 'Treated for diarrhoea', keyValue: 'TreatedForDiarrhoea' },
  { value: 'Treated for infected navel', keyValue: 'TreatedForInfectedNavel' },
  { value: 'Treated for other problem', keyValue: 'TreatedForOtherProblem' },
  { value: 'Treated for respiratory disease', keyValue: 'TreatedForRespiratoryDisease' },
  { value: 'Weak', keyValue: 'Weak' },
]
