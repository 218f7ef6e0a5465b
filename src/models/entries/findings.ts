import { readDate, sameDay, type WallTime } from '@/core/dates'
import type { Texts } from '@/core/texts'
import type { Named } from '@/core/values'
import { getNamesFromIds } from '@/data/libraries/names'
import { protocolLists } from '../treatments/names'
import type { BreedingEventType } from '@/static/breeding'
import type { KetoTest } from '@/static/ketosis'
import type { Limb } from '@/static/limbs'
import type { DiseaseName } from '@/static/transition'
import type { ConditionScore } from './breeding/bodyCondition'
import type { Foot } from './feet/mobility'

/** What forms have to tell of animals. Reports read each kind from all forms alike. */
export interface Findings {
  conditionScores: ConditionScore
  mobilityScores: ScoredCow
  scans: Scan
  breedingEvents: BreedingEvent
  /** On forms that the report of breeding events leaves out. */
  otherBreedingDates: BreedingDate
  trimmings: Trimming
  ketosisTests: TestedCow
  weighings: Measured
  /** On forms that the report of heights and weights leaves out. */
  otherWeighings: Weighed
  sickQuarters: SickQuarters
  disposals: Disposal
}

/** Which animal a finding is about, and the day on which it was recorded. */
export interface Found {
  /** The empty ID for an animal that is not in the herd's list. */
  UID: string
  ID: string
  ManagementID: string
  EventDate: WallTime
}

/** Of a stored record. Older ones may lack the number that its animal wears. */
export const foundIn = ({ UID, ID, ManagementID, EventDate }: Found): Found => ({ UID, ID, ManagementID: ManagementID ?? '', EventDate })

/** How a cow walked. */
export interface ScoredCow extends Found, Partial<Record<Foot, boolean>> {
  Score: string | null
  /** Where she stood: a pen, a batch. */
  Group?: string | null
  CommentIDs?: readonly string[]
  CommentNote?: string
  /** Older records have their whole comment here. */
  Comments?: string
}

/** What was found and done on the feet of a cow. */
export interface Trimming extends Found {
  /** In the order of `limbs`. */
  feet: readonly TrimmedFoot[]
  /** About the cow, in the reader's language where it was chosen. */
  comment: (texts: Texts) => string
  /** When she is to be looked at again: in so many weeks, or on a day. */
  recheckWeeks: number | null
  recheckDate: WallTime
}

export interface TrimmedFoot {
  /** Why it was trimmed, if it was: the key of its text. */
  trim?: 'Preventative' | 'Therapeutic' | 'Routine' | 'Lame'
  /** By zone, or all in one where the form knows no zones. The trim isn't among the treatments. */
  areas: readonly { ID: string; Name: string; lesions: readonly Lesion[]; treatments: readonly Named[] }[]
  comments: (texts: Texts) => readonly string[]
}

export interface Lesion extends Named {
  /** From 1, light, to 4. */
  Score: number | string
}

type Days = number | string
/** Nothing chosen is kept as one missing ID or name. Names are those of the day on which it was recorded. */
type Chosen = readonly (string | null)[]

/** What was found of a pregnancy, or why nobody looked. Older records lack some of it. */
export type Scan = Readonly<
  & Found
  & Partial<{
    /** Null for a cow that wasn't scanned. */
    Pregnant: boolean | null
    /** Why she wasn't. */
    NotScannedType: 'FreshCow' | 'RepeatBreederNotSeenBulling' | ''
    /** One of the keys in `statusColours`, or empty. */
    Status: string | null
    CalvedDate: WallTime | null
    /** Since she calved, before the scan. */
    Calved: Days
    LastHeat: Days
    LastService: Days
    /** The day of the last heat, and the services that were noted with the scan: 0 days ago, the figures above say nothing. */
    HeatDate: WallTime | null
    ServiceDates: readonly WallTime[]
    Services: number | string
    BCS: string | null
    /** Of the pregnancy. */
    Days: Days
    Viability: string
    Multiple: number | string
    Sex: readonly { ID: string }[]
    LeftOvaryIDs: Chosen
    LeftOvaryNames: Chosen
    RightOvaryIDs: Chosen
    RightOvaryNames: Chosen
    UterusVaginaIDs: Chosen
    UterusVaginaNames: Chosen
    CowCommentIDs: Chosen
    CowCommentNames: Chosen
    TreatmentProtocolIDs: Chosen
    TreatmentProtocolNames: Chosen
    /** Until the protocols begin. */
    Delay: Days
    /** Of the keto test. */
    SampleType: string | null
    Threshold: string
    TestResult: number | string
    Comments: string
    RecheckRequired: boolean
  }>
>

/** Where scans choose from. */
const offered = {
  LeftOvary: 'Fertility_Ovaries',
  RightOvary: 'Fertility_Ovaries',
  UterusVagina: 'Fertility_UterusVagina',
  CowComment: 'Fertility_CowComments',
  TreatmentProtocol: protocolLists,
} as const

type Offered = keyof typeof offered

/** What was chosen on a scan, in the language of the texts. */
export const chosenOn = (scan: Pick<Scan, `${Offered}${'IDs' | 'Names'}`>, what: Offered, texts: Texts): string =>
  getNamesFromIds(offered[what], scan[`${what}IDs`], scan[`${what}Names`], texts).join(', ')

/** A cow in the weeks around her calving, with one ketosis test or none. A cow with several is told of as often. */
export interface TestedCow extends Found, KetoTest, Partial<Record<DiseaseName, boolean>> {
  CalvedDate: WallTime
  DryDate: WallTime
  Stage: string | null
  Lactation?: number | string | null
  BCS: string | null
  Preventions?: readonly { Name: string; Date: WallTime }[]
  Comments: string
}

/** A calving, heat, service or drying off. */
export interface BreedingDate {
  Type: BreedingEventType
  Date: WallTime
}

export interface BreedingEvent extends Found, BreedingDate {
  /** The body condition score on its day. */
  BCS: string
  Comment: string
  /** Missing where the form doesn't ask, empty where nobody knew. */
  CalvingCode?: string
  CowHealth?: string
  CalfHealth?: string
  Method?: string
  BullName?: string
}

/** How heavy an animal was, in kg, as typed. */
export interface Weighed extends Found {
  Weight: string
}

/** How heavy or how tall it was. */
export interface Measured extends Weighed {
  /** Empty where the form doesn't ask. */
  DOB: WallTime
  /** In cm, as typed. */
  Height: string
  /** Of its growth, by name; the ID names it in every language. */
  Stage: string
  StageId?: string | null
  Notes: string
}

/** In which quarters of her udder something was found. */
export interface SickQuarters extends Found, Readonly<Record<Limb, boolean>> {}

/** That an animal has left the herd. */
export interface Disposal extends Found {
  /** One of `disposalMethods`. */
  Method: string
}

/** What the forms that only note dates have in common. */
interface Examined extends Found {
  BCS: string | null
  Comments: string
}

type Dates = Partial<Record<BreedingEventType, readonly WallTime[]>>

/** Events of which a form knows the dates alone. Its score and its comment tell of the day on which they were written. */
export const eventsOnDates = ({ UID, ID, ManagementID, EventDate, BCS, Comments }: Examined, dates: Dates): BreedingEvent[] =>
  (Object.entries(dates) as [BreedingEventType, readonly WallTime[] | undefined][]).flatMap(([Type, days = []]) =>
    days.filter(readDate).map((Date) => {
      const isToday = sameDay(Date, EventDate)
      return { UID, ID, ManagementID, EventDate, Type, Date, BCS: (isToday && BCS) || '', Comment: isToday ? Comments : '' }
    })
  )

/** The calvings and services in a pregnancy scan. Its heats are what the cow was scanned for, not news. */
export const scanEvents = (scan: Examined & { CalvingDates: readonly WallTime[]; ServiceDates: readonly WallTime[] }): BreedingEvent[] =>
  eventsOnDates(scan, { Calving: scan.CalvingDates, Service: scan.ServiceDates })

export const latestFirst = (one: { Date: WallTime }, other: { Date: WallTime }): number => Number(readDate(other.Date)) - Number(readDate(one.Date))
