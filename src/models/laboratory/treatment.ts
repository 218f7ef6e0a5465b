/*
 * Decides whether a laboratory result carries a treatment, turns that treatment into records and
 * text for other parts of the program, and picks the result of an owner that holds it. The check
 * in isTreated steers the rest: without it no records are produced, and the search for a result to
 * treat or for an heir depends on it. Records and text both read the treatment through
 * chosenForResult, so they start from the same choice.
 */
import { localText, readDate, short, type WallTime } from '@/core/dates'
import { res, type Texts } from '@/core/texts'
import { country } from '@/static/countries'
import { _getAnimal } from '../clients/animals'
import { payloadOf, type DataEntry } from '../tasks/DataEntry'
import { chosenForResult, treatingOfChoice, TreatmentChoice } from '../treatments/choice'
import { getCourseStringFromDxTx } from '../treatments/course'
import { getProductName, getProtocolName, getRouteName, getUnitName, inUnits } from '../treatments/names'
import { GetMeatMilkWithdrawalString } from '../treatments/ProductApplication'
import type { Treating } from '../treatments/treating'
import { ownerOf, type LabResult, type LabTreatment } from './case'

export type Treated = LabResult & { Treatment: LabTreatment }

/** Without a product of the list or a protocol, nothing was given. */
export function isTreated(result: LabResult): result is Treated {
  // A result without a treatment leaves all three undefined, which ends in false.
  const { IsProtocol, Protocols, Product } = result.Treatment ?? {}
  // With IsProtocol set, Product is ignored and one entry with a Protocol is enough. Otherwise
  // Product has to be an object: a name held as a string doesn't count.
  return IsProtocol ? !!Protocols?.some(({ Protocol }) => Protocol) : !!Product && typeof Product === 'object'
}

/** Older ones count from their last change, which may only be known of their result. */
export const startOf = ({ EventDate, DateModified }: LabTreatment, saved?: WallTime): WallTime =>
  EventDate || localText(readDate(DateModified || saved) ?? undefined)

/** What the delivery note, reports and the calendar learn of a result. */
export function treatingOfResult(entry: DataEntry): Treating[] {
  const result = payloadOf<LabResult>(entry)
  // A pooled result yields nothing even if it holds a treatment. The type guard also makes
  // Treatment certain for the lines below.
  if (result.IsPooled || !isTreated(result)) return []
  const { UID, ID } = result
  const record = {
    DataEntryType: entry.DataEntryType,
    DataType: 'TREAT' as const,
    DataEntryID: entry.ID,
    UID,
    ID,
    ManagementID: _getAnimal(UID)?.ManagementID ?? '',
    EventDate: startOf(result.Treatment, entry.DateTimeStamp),
  }
  return treatingOfChoice(chosenForResult(result.Treatment), record)
}

/** Where the treatment of an animal lies, or will. */
export const resultToTreat = (results: readonly LabResult[], of: LabResult): LabResult => {
  const own = results.filter((one) => ownerOf(one) === ownerOf(of))
  // A treated result wins over an earlier untreated one: of A (untreated) and B (treated), B is
  // taken. With none treated it is the first, and with no result of this owner the given one.
  return own.find(isTreated) ?? own[0] ?? of
}

/** Takes over the treatment when its result is deleted. */
export function heirOf(results: readonly LabResult[], gone: LabResult): LabResult | undefined {
  // The deleted result may still be in the list, so its DataID is excluded. Results with a
  // treatment of their own are passed over, as theirs would be overwritten.
  const heir = isTreated(gone) ? results.find((one) => one.DataID !== gone.DataID && ownerOf(one) === ownerOf(gone) && !isTreated(one)) : undefined
  return heir && { ...heir, Treatment: gone.Treatment }
}

/** "Cloxacillin (Qty: 4 tubes, Route: Intramammary)". */
export function treatmentText(treatment: LabTreatment, texts: Texts = res): string {
  const { IsProtocol, Protocols, Line, Withdrawal } = new TreatmentChoice(chosenForResult(treatment))
  if (IsProtocol) return Protocols.map((protocol) => getProtocolName(protocol, texts)).join(', ')
  // Pairs without text drop out, since flatMap flattens an empty array to nothing. A Quantity of 0
  // drops out too.
  const details = [
    [texts.BN, Line.BatchNo],
    [texts.Exp, short(Line.Expiration)],
    [texts.Qty, Line.Quantity && inUnits(Line.Quantity, getUnitName(Line.Units, '', texts), undefined, texts)],
    [texts.Route, getRouteName(Line.Route, texts)],
    [
      texts.Withdrawal,
      Withdrawal || GetMeatMilkWithdrawalString(Line.WithdrawalMeat, Line.WithdrawalMilk, { blank: true, forbidden: country().hasWithdrawalBook }, texts),
    ],
    [texts.Course, getCourseStringFromDxTx(Line, texts)],
  ].flatMap(([label, text]) => (text ? `${label}: ${text}` : []))
  return getProductName(Line.Product, undefined, texts) + (details.length ? ` (${details.join(', ')})` : '')
}
