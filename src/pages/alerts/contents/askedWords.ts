/*
 * Puts a treatment that was asked for into words: one text has the dose, route and reason, the
 * other the date, who administers it, the withdrawal periods and the comment.
 */
import { readDate } from '@/core/dates'
import { res } from '@/core/texts'
import type { AskedTreatment } from '@/data/contract/alerts'
import { isNullOrEmpty } from '@/models/treatments/names'
import { joined, withdrawalWords } from '@/pages/treatments/words'

/** "2 ml · Intramuscular · Lameness" */
export const doseWords = ({ Dosage, Route, Reason }: AskedTreatment): string => joined(Dosage, Route, Reason)

function periodWords({ Withdrawal, WithdrawalMeat, WithdrawalMilk }: AskedTreatment): string {
  // Text in Withdrawal wins. The meat and milk periods are worded only if it is empty and at least
  // one of them is given; the absent one is then passed as ''.
  if (Withdrawal || (isNullOrEmpty(WithdrawalMeat) && isNullOrEmpty(WithdrawalMilk))) return Withdrawal
  return withdrawalWords({ WithdrawalMeat: WithdrawalMeat ?? '', WithdrawalMilk: WithdrawalMilk ?? '', IsCascadeWithdrawal: false })
}

/** "2 Jan 2027 · Meat: 5 days · Milk: 72 hours · After milking" */
export const moreWords = (asked: AskedTreatment): string =>
  joined(readDate(asked.Date)?.format('ll'), asked.Admin && `${res.PersonAdministering}: ${asked.Admin}`, periodWords(asked), asked.Comment)
