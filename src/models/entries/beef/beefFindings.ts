// What beef records have to tell of their animals. Both forms store the same, one of them partly in English.
import { readDate, sameDay } from '@/core/dates'
import { isEntered } from '@/core/values'
import type { BreedingEventType } from '@/static/breeding'
import { stageInWords } from '@/models/clients/lactation'
import type { BeefForm } from './BeefForm'
import { statusKey } from './beefScan'
import { foundIn, type BreedingEvent, type Findings, type Found, type Scan } from '../findings'
import type { DatedPart } from '../parts'
import { isChosen, type Chosen } from '../breeding/ScanForm'

/** As it is stored. Records from elsewhere may lack some of it. */
export type Beef = Readonly<Partial<BeefForm> & Found>

const wasChosen = (ids: Chosen | undefined): boolean => !!ids?.some(isChosen)

/** A cow that was only remarked on counts too. */
export function scanIn({ SCAN, BCS, CalvedDate, LastCalved, LastHeat, LastService, HeatDate, Services, ...beef }: Beef): Scan[] {
  if (!SCAN) return []
  const isFilled = (SCAN.Pregnant ?? null) !== null || !!SCAN.Comments || !!SCAN.RecheckRequired
  if (!isFilled && ![SCAN.CowCommentIDs, SCAN.TreatmentProtocolIDs, SCAN.LeftOvaryIDs, SCAN.RightOvaryIDs, SCAN.UterusVaginaIDs].some(wasChosen)) return []
  return [{
    ...SCAN,
    ...foundIn(beef),
    Status: statusKey(SCAN.Status ?? ''),
    BCS: BCS?.Score ?? null,
    CalvedDate,
    Calved: LastCalved,
    LastHeat,
    LastService,
    HeatDate,
    ServiceDates: (beef.SERVICE ?? []).map(({ Date }) => Date),
    Services,
  }]
}

/** Beef records also name the calf. */
export type BeefEvent = BreedingEvent & { CalfID?: string }

const lists = { CALVING: 'Calving', HEAT: 'Heat', SERVICE: 'Service', DRY: 'Dry Off' } as const satisfies Partial<Record<keyof BeefForm, BreedingEventType>>
const answers = ['CalvingCode', 'CowHealth', 'CalfHealth', 'Method', 'BullName', 'CalfID'] as const

/** What nobody said stays out: an empty answer reads as one. */
function eventOf(beef: Beef, Type: BreedingEventType, event: DatedPart & Partial<BeefEvent>): BeefEvent {
  // Her score tells of the day on which she was scored.
  const BCS = (sameDay(event.Date, beef.EventDate) && beef.BCS?.Score) || ''
  const said = answers.filter((answer) => event[answer]).map((answer) => [answer, event[answer]])
  return { ...foundIn(beef), Type, Date: event.Date, BCS, Comment: event.Comment, ...(Object.fromEntries(said) as Partial<BeefEvent>) }
}

export const eventsIn = (beef: Beef): BeefEvent[] =>
  Object.entries(lists).flatMap(([list, type]) =>
    (beef[list as keyof typeof lists] ?? []).filter(({ Date }) => readDate(Date)).map((event) => eventOf(beef, type, event))
  )

export const beefFindings = {
  scans: scanIn,
  breedingEvents: eventsIn,
  conditionScores: (beef: Beef) =>
    beef.BCS?.Score
      ? [{ ...foundIn(beef), ...beef.BCS, CalvedDate: beef.CalvedDate ?? '', DryDate: beef.DryDate ?? '', Stage: stageInWords(beef.Stage ?? '')?.key ?? null }]
      : [],
  weighings: (beef: Beef) => {
    if (!beef.HW || !isEntered(beef.HW.Weight)) return []
    const { DOB, Weight, Stage, Notes } = beef.HW
    return [{ ...foundIn(beef), DOB, Height: '', Weight: String(Weight), Stage, Notes }]
  },
} satisfies { [Kind in keyof Findings]?: (beef: Beef) => readonly Findings[Kind][] }

/** How many things a record tells of. */
export function countEvents(beef: Beef): number {
  const { BCS, HW, SCAN, TREATMENT, BULL = [] } = beef
  const single = [BCS?.Score, HW && isEntered(HW.Weight), (SCAN?.Pregnant ?? null) !== null, TREATMENT?.Reason].filter(Boolean).length
  return single + eventsIn(beef).length + (BULL as unknown as readonly unknown[]).length
}
