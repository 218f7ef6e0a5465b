/*
 * Lists what a rule can ask of an animal, with the comparisons and operators that join into a
 * rule. The builders below all go through field, which derives a field's ID and editor template
 * from its path and type; since and until turn one date into three fields that count days, weeks
 * and months. IDs read like expressions over the animal's record `$`, and stored rules name fields
 * by them, so a changed ID no longer matches the rules that hold it. Labels are typed as text
 * keys, so the compiler refuses one without a text.
 */
import type { TextKey } from '@/core/texts'

export type FieldType = 'int' | 'string' | 'date' | 'bool' | 'autocomplete'
export type Unit = 'days' | 'weeks' | 'months' | 'years'

export interface FieldOption {
  /** What is stored and compared; without one it is the text on screen. */
  Value?: string
  /**
   * The '+' and '-' of the last scan's result have a Value and no label, the tags a label and no
   * Value.
   */
  label?: TextKey
}

/** What a rule can ask of an animal. */
export interface ConditionField {
  /** Names the field in stored rules. It is only ever compared whole. */
  ID: string
  label: TextKey
  /**
   * 'int' doesn't promise a whole number: back fat goes in steps of 0.5 and BCS in steps of 0.25.
   */
  Type: FieldType
  /** Which editor older versions show for it. */
  Template: string
  /** Where the value lies in the animal's record. */
  path: string
  /** The field counts from the date there until now, or from now until then. */
  count?: { unit: Unit; until: boolean }
  options?: readonly FieldOption[]
  /** What the buttons beside a number add; 1 when not given. */
  step?: number
}

/**
 * Fills in what follows from type and path: 'int' with 'LastWeight' gives the ID '$.LastWeight'
 * and the template 'int-template'. What `more` holds is spread last and wins over these defaults.
 */
const field = (Type: FieldType, label: TextKey, path: string, more: Partial<ConditionField> = {}): ConditionField => ({
  ID: `$.${path}`,
  label,
  Type,
  Template: `${Type}-template`,
  path,
  ...more,
})

/**
 * Without an ID it passes an empty object, not `{ ID: undefined }`: the spread in field would copy
 * the undefined over the derived ID.
 */
const number = (label: TextKey, path: string, ID?: string) => field('int', label, path, ID ? { ID } : {})
const text = (label: TextKey, path: string) => field('string', label, path)
const date = (label: TextKey, path: string) => field('date', label, path)
const yesNo = (label: TextKey, path: string, ID?: string) => field('bool', label, path, ID ? { ID } : {})
/**
 * An ID of its own is needed where the value is worked out and not read from a path, as in
 * 'getLactationStage($)', which takes the whole record.
 */
const choice = (label: TextKey, path: string, options: readonly FieldOption[], ID = `$.${path}`) =>
  field('string', label, path, { ID, options, Template: 'dropdown-template-2' })
const plainChoice = (label: TextKey, path: string, options: readonly FieldOption[]) => field('string', label, path, { options, Template: 'dropdown-template' })

/**
 * For values stored under the very name of their text: 'Positive' becomes Value and label alike.
 * Where the two differ, the option is written out, as 'Clear' with the label 'FreeOfInfection'.
 */
const named = (...keys: readonly (TextKey & string)[]): FieldOption[] => keys.map((key) => ({ Value: key, label: key }))

/**
 * The names that have a text for days, weeks and months alike: 'Age' needs AgeDays, AgeWeeks and
 * AgeMonths. If one of these goes, calls of since and until with that name stop compiling.
 */
type Counted = {
  [Key in TextKey]: Key extends `${infer Base}Days` ? (`${Base}Weeks` extends TextKey ? (`${Base}Months` extends TextKey ? Base : never) : never) : never
}[TextKey]

/**
 * The direction is fixed first, which gives since and until. The former takes the date from now,
 * so a past date counts upwards; the latter takes now from the date, so a coming one is positive
 * and a past one negative.
 */
const counts = (until: boolean) => (base: Counted, path: string): ConditionField[] =>
  (['days', 'weeks', 'months'] as const).map((unit) => {
    // For 'DOB' and weeks, since gives `moment().diff(moment($.DOB), "weeks")`. Quotes and spaces
    // count, as stored rules are compared with the whole text.
    const ID = until ? `moment($.${path}).diff(moment(), "${unit}")` : `moment().diff(moment($.${path}), "${unit}")`
    const label = `${base}${({ days: 'Days', weeks: 'Weeks', months: 'Months' } as const)[unit]}` as const
    return field('int', label, path, { ID, count: { unit, until } })
  })
const since = counts(false)
const until = counts(true)

/** In the order in which they are offered. */
export const conditionFields: readonly ConditionField[] = [
  ...since('Age', 'DOB'),
  field('int', 'AgeYears', 'DOB', { ID: 'moment().diff(moment($.DOB), "years")', count: { unit: 'years', until: false } }),
  field('autocomplete', 'AnimalID', 'ID'),
  text('BreedCode', 'BreedCode'),
  choice('BreedType', 'BreedType', [
    { Value: 'Dairy', label: 'Dairy' },
    { Value: 'Suckler/Beef', label: 'SucklerBeef' },
    { Value: 'Unknown', label: 'Unknown' },
  ]),
  text('Colour', 'Colour'),
  date('DateIn', 'DateIn'),
  number('DaysPregnant', 'FertilityStats', 'getDaysPregnant($)'),
  number('DaysPregnantAtLastScan', 'FertilityStats.DaysPregnant'),
  yesNo('FinalLactation', 'FinalLactation'),
  date('Dob', 'DOB'),
  date('DryOffDue', 'DryOffDue'),
  ...since('DryOffDue', 'DryOffDue'),
  number('LastDryOffScc', 'DryOffSCC'),
  text('FertilityStatus', 'FertilityStatus'),
  choice('Johnes', 'Johnes', named('Inconclusive', 'Negative', 'Positive'), 'johnesMap($.Johnes)'),
  number('Lactation', 'TCMStats.Lactation'),
  choice('LactationStage', '', named('Unknown', 'FreshCalved', 'PeakLactation', 'MidLactation', 'StaleCow', 'FarOffDry', 'CloseUpDry'), 'getLactationStage($)'),
  field('int', 'LastBackFat', 'LastBackFat', { step: 0.5 }),
  date('LastBackFatDate', 'LastBackFatDate'),
  ...since('LastBackFat', 'LastBackFatDate'),
  field('int', 'LastBcs', 'LastBCSScore', { step: 0.25 }),
  date('LastBcsDate', 'LastBCSDate'),
  ...since('LastBcs', 'LastBCSDate'),
  date('LastCalved', 'FertilityStats.Calved'),
  ...since('LastCalved', 'FertilityStats.Calved'),
  date('LastDryOff', 'FertilityStats.DryOff'),
  ...since('LastDryOff', 'FertilityStats.DryOff'),
  date('LastHeat', 'FertilityStats.Heat'),
  ...since('LastHeat', 'FertilityStats.Heat'),
  date('LastHoofTrimmed', 'LastLamenessDate'),
  ...since('LastHoofTrimmed', 'LastLamenessDate'),
  number('LastMobilityScore', 'LastMobilityScore'),
  date('LastMobility', 'LastMobilityDate'),
  ...since('LastMobility', 'LastMobilityDate'),
  text('LastProtocol', 'LastProtocolName'),
  date('LastProtocolDate', 'LastProtocolDate'),
  ...since('LastProtocol', 'LastProtocolDate'),
  date('LastScan', 'FertilityStats.LastScan'),
  ...since('LastScan', 'FertilityStats.LastScan'),
  plainChoice('LastScanResult', 'FertilityStats.Result', [{ Value: '+' }, { Value: '-' }]),
  number('LastSccResult', 'LastSCCScore'),
  date('LastScc', 'LastSCC'),
  ...since('LastScc', 'LastSCC'),
  date('LastService', 'FertilityStats.LastService'),
  ...since('LastService', 'FertilityStats.LastService'),
  text('LastTreatment', 'LastTreatmentName'),
  date('LastTreatmentDate', 'LastTreatmentDate'),
  ...since('LastTreatment', 'LastTreatmentDate'),
  number('LastWeight', 'LastWeight'),
  date('LastWeighed', 'LastWeighDate'),
  ...since('LastWeighed', 'LastWeighDate'),
  field('autocomplete', 'ManagementID', 'ID'),
  text('NextTreatment', 'NextTreatmentName'),
  date('NextTreatmentDate', 'NextTreatmentDate'),
  ...until('NextTreatment', 'NextTreatmentDate'),
  date('PredictedCalving', 'BCSStats.PredictedCalving'),
  ...until('PredictedCalving', 'BCSStats.PredictedCalving'),
  yesNo('RecheckRequiredHt', 'LamenessRecheckRequired', '($.LamenessRecheckRequired != null)'),
  date('RecheckRequiredHtDate', 'LamenessRecheckRequired'),
  ...until('RecheckRequiredHt', 'LamenessRecheckRequired'),
  yesNo('RecheckRequiredScan', 'FertilityStats.RecheckRequired'),
  text('Rfid', 'RFID'),
  number('Services', 'FertilityStats.Services'),
  choice('SCCCategory', 'SCCCategory', [...named('Chronic', 'NewInfection', 'Cured'), { Value: 'Clear', label: 'FreeOfInfection' }]),
  choice('Sex', 'Sex', named('Bull', 'Female', 'Male')),
  plainChoice(
    'Tag',
    'Tag',
    ([
      'Involution1',
      'Involution2',
      'DiagnosisOfGestation',
      'ConfirmationOfGestation1',
      'ConfirmationOfGestation2',
      'NonSeenBulling',
      'RepeatBreeder',
      'Recheck',
      'Other',
    ] as const).map((label) => ({ label })),
  ),
]

export type Comparison = '==' | '!=' | '<' | '<=' | '>' | '>=' | '(>= x && <= y)' | 'indexOf'

export const between = '(>= x && <= y)'

/**
 * forDates is the wording for dates: '<' is 'LessThan' for a number and 'IsBefore' for a date.
 * Comparisons without it have just the one label.
 */
export const conditionComparisons: readonly { ID: Comparison; label: TextKey; forDates?: TextKey }[] = [
  { ID: '==', label: 'Is' },
  { ID: '!=', label: 'IsNot' },
  { ID: '<', label: 'LessThan', forDates: 'IsBefore' },
  { ID: '<=', label: 'LessThanOrEqual', forDates: 'OnOrBefore' },
  { ID: '>', label: 'GreaterThan', forDates: 'IsAfter' },
  { ID: '>=', label: 'GreaterThanOrEqual', forDates: 'OnOrAfter' },
  { ID: between, label: 'Between' },
  { ID: 'indexOf', label: 'Like' },
]

export const logicalOperators = [{ ID: '&&', label: 'And' }, { ID: '||', label: 'Or' }] as const satisfies readonly { ID: string; label: TextKey }[]
