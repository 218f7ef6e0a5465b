import { res, type TextKey } from '@/core/texts'
import { NoAnswer } from './link'

/** What a printer says of itself: three lines of flags, each between two marks. */
export interface ZebraStatus {
  isPaused: boolean
  /** Labels that it has received and not printed. */
  waiting: number
  errors: TextKey[]
}

const marked = /\x02([^\x03]*)\x03/g

export const isWholeStatus = (answer: string): boolean => [...answer.matchAll(marked)].length > 2

/** By line and place, in the order in which they are told. */
const flags: readonly [line: number, place: number, error: TextKey][] = [
  [0, 1, 'OutOfPaper'],
  [0, 2, 'PrinterIsPaused'],
  [0, 9, 'RAMIsCorrupt'],
  [0, 11, 'TemperatureIsTooHot'],
  [0, 10, 'TemperatureIsTooCold'],
  [1, 2, 'PrintheadIsOpen'],
  [1, 3, 'PrinterRibbonIsOut'],
  [0, 5, 'TooManyPrintJobsInQueue'],
]

export function readStatus(answer: string): ZebraStatus {
  const lines = [...answer.matchAll(marked)].map(([, line]) => line!.split(','))
  if (lines[0]!.length < 12 || lines[1]!.length < 9) throw new NoAnswer(res.FailedToGetStatusFromZebraPrinter)
  const isSet = (line: number, place: number): boolean => Number(lines[line]?.[place]) === 1
  return {
    isPaused: isSet(0, 2),
    waiting: Number(lines[0]?.[4]) || 0,
    errors: flags.filter(([line, place]) => isSet(line, place)).map(([, , error]) => error),
  }
}
