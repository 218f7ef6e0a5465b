import { calendarDays, dayEnd, type WallTime } from '@/core/dates'
import { res, type Texts } from '@/core/texts'
import { recorded } from '@/data/recorded'
import { country } from '@/static/countries'
import { payloadOf, type DataEntry } from '../../tasks/DataEntry'
import type { UdderTreatment } from '../../treatments/choice'
import { getProductName, getProtocolName, getUnitName, inUnits } from '../../treatments/names'
import { GetMeatMilkWithdrawalString } from '../../treatments/ProductApplication'
import type { Treating } from '../../treatments/treating'

/** What was given, by name: the protocols or the product. */
export const givenIn = (
  { IsProtocol, Protocols = [], Product }: Pick<UdderTreatment, 'IsProtocol' | 'Protocols' | 'Product'>,
  texts: Texts = res,
  between = ', ',
): string => IsProtocol ? Protocols.map((protocol) => getProtocolName(protocol, texts)).join(between) : getProductName(Product, undefined, texts)

/** "20 ml" */
export const doseIn = ({ Quantity, Units, UnitId }: Pick<UdderTreatment, 'Quantity' | 'Units' | 'UnitId'>, texts: Texts = res): string =>
  inUnits(Quantity ?? '', getUnitName(UnitId, Units, texts), undefined, texts)

/** Older records say it in words. */
export const withdrawalIn = (
  { Product, Withdrawal, WithdrawalMeat, WithdrawalMilk }: Pick<UdderTreatment, 'Product' | 'Withdrawal' | 'WithdrawalMeat' | 'WithdrawalMilk'>,
  texts: Texts = res,
): string =>
  Withdrawal
  || GetMeatMilkWithdrawalString(WithdrawalMeat ?? '', WithdrawalMilk ?? '', { blank: true, forbidden: country().hasWithdrawalBook && !!Product }, texts)

/** A cow that is dried off next week gets her tubes then. Without a known hour the end of that day counts. */
export const dryOffStart = ({ Date, EventDate }: { Date: WallTime; EventDate: WallTime }): WallTime =>
  ((calendarDays(EventDate, Date) ?? 0) > 0 && dayEnd(Date)) || EventDate

/** Which record it is, about which animal and when. */
export function recordIn(entry: DataEntry): Pick<Treating, 'DataEntryType' | 'DataType' | 'DataEntryID' | 'UID' | 'ID' | 'ManagementID' | 'EventDate'> {
  const { ManagementID = '', EventDate } = payloadOf<Partial<Pick<Treating, 'ManagementID' | 'EventDate'>>>(entry)
  return {
    DataEntryType: entry.DataEntryType,
    DataType: entry.Row === recorded.Udder.types.DryOff ? 'DRY' : 'TREAT',
    DataEntryID: entry.ID,
    UID: entry.UID,
    ID: entry.Name,
    ManagementID,
    EventDate: EventDate || entry.DateTimeStamp,
  }
}
