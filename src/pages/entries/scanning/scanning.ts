/*
 * Registers the fertility scan as an animal form, with its page parts, its words in the records,
 * its report and what it tells other parts of the program. The payload is the single source:
 * resultText and shortResult word its result, while the functions under tells turn it into scans,
 * breeding events, heat dates and condition scores. The report then reads the scans back through
 * findings.
 */
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { isEntered } from '@/core/values'
import { dateWords, eventWords, scanWords, scoreWords } from '@/logic/entries/breeding/words'
import { findings } from '@/logic/entries/findings'
import { ownEntries } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import { getKeyForRes } from '@/models/clients/lactation'
import { scanEvents, type Scan } from '@/models/entries/findings'
import type { Fertility_Form } from '@/models/entries/breeding/scanning'
import { isHeldByDocument } from '@/models/tasks/locks'
import { treatingOfProtocols } from '@/models/treatments/treating'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { counted } from '@/static/units'
import { registerAnimalForm } from '../animalForm'

type Result = Pick<Fertility_Form, 'Pregnant' | 'Days' | 'NotScannedType'>

/**
 * Pregnant has three states, so false is compared strictly: an unset value must go on to
 * NotScannedType instead of reading as not pregnant. A NotScannedType other than FreshCow is
 * worded as a repeat breeder, so a new reason would need a branch here.
 */
function resultText({ Pregnant, Days, NotScannedType }: Readonly<Result>): string {
  if (Pregnant) return `${res.Pregnant} (${counted(Days, 'Days')})`
  if (Pregnant === false) return res.NotPregnant
  if (!NotScannedType) return ''
  return NotScannedType === 'FreshCow' ? res.FreshCow : res.RepeatBreeder
}

/** In a few signs. */
function shortResult({ Pregnant, Days, NotScannedType }: Readonly<Result>): string {
  // Pregnant with Days 45 gives "+45". The reason for not scanning is dropped here, and "?" marks
  // a payload with no result yet.
  if (Pregnant) return `+${Days}`
  if (Pregnant === false) return 'PD−'
  return NotScannedType ? res.NA : '?'
}

export const scanning = registerAnimalForm<Fertility_Form>({
  type: DataEntryFormTypes.Fertility,
  title: 'ScanningAndPD',
  route: '#Fertility',
  isAvailable: () => isAccessible(solutions.Fertility),
  order: [1, 2],
  async load() {
    // The three modules are fetched together and only when load is called. The import of
    // Fertility_Form at the top is a type only, so the class used below has to come from here.
    const [{ Fertility_Form }, { default: fields }, { default: facts }] = await Promise.all([
      import('@/models/entries/breeding/scanning'),
      import('./Scanning.vue'),
      import('./ScanningFacts.vue'),
    ])
    return { make: (payload) => new Fertility_Form(payload), fields, facts }
  },
  isTimed: ({ Protocols }) => Protocols.length > 0,
  label: shortResult,
  records: {
    ...ownEntries(DataEntryFormTypes.Fertility),
    isLocked: isHeldByDocument,
    // The order of the spreads is the order of the words: scan, score, events, heats, and last the
    // test result if one was entered.
    told: (payload) => [
      ...scanWords(payload),
      ...scoreWords(payload.BCS),
      ...eventWords(scanEvents(payload)),
      ...dateWords({ Heat: payload.HeatDates }),
      ...(isEntered(payload.TestResult) ? [`${res.Ketotest} ${payload.TestResult}`] : []),
    ],
    columns: () => [
      { key: 'BCS', label: res.BodyConditionScoring, kind: 'number', value: ({ payload }) => payload.BCS },
      { key: 'Result', label: res.Result, value: ({ payload }) => resultText(payload) },
    ],
  },
  libraries: 'Fertility',
  report: defineReport<Scan>({
    type: reportType.Fertility,
    name: 'Fertility',
    route: '#FertilityReport',
    orientation: 'p',
    title: (texts) => texts.ScanningAndPDReport,
    rows: (task) => findings(task, 'scans'),
    hasCalendar: true,
    load: () => import('@/logic/reports/scanning'),
  }),
  tells: {
    treating: treatingOfProtocols,
    findings: {
      scans: (payload) => [payload],
      breedingEvents: scanEvents,
      // A payload without HeatDates yields no events; two dates yield two events of type Heat.
      otherBreedingDates: ({ HeatDates = [] }) => HeatDates.map((Date) => ({ Type: 'Heat', Date })),
      // BCS is taken out and handed on as Score, and Stage goes through getKeyForRes. Without a
      // score there is no finding at all, so an empty one does not reach those who read condition
      // scores.
      conditionScores: ({ BCS, Stage, ...payload }) => (BCS ? [{ ...payload, Score: BCS, Stage: getKeyForRes(Stage) }] : []),
    },
  },
})
