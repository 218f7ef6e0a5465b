import type { AnimalTreatment, ClinicalExamination } from '@/data/contract/animals'
import type { DiagnosisTreatment } from '@/models/entries/treatment'
import { getTreatmentDates, laterBy, type Course } from '@/models/treatments/course'
import type { StoredLine } from '@/models/treatments/treating'
import { idOf } from '../demo/texts'
import type { Words } from './histories'

const namesOf = (chosen: readonly { Name?: string; value?: string }[] | null | undefined): string[] => (chosen ?? []).flatMap(({ Name, value }) => Name ?? value ?? [])
const productOf = ({ PracticeProduct, Product }: Pick<GivenLine, 'PracticeProduct' | 'Product'>): string => {
  const product = PracticeProduct || Product
  return (typeof product === 'object' ? product?.value : product) ?? ''
}

type GivenLine = Partial<Course & Pick<StoredLine, 'PracticeProduct' | 'Product' | 'Delay' | 'Quantity' | 'Route' | 'Dispensed' | 'Course'>>

/** Products that an animal was given, on whichever form. */
interface Given extends Pick<DiagnosisTreatment, 'UID' | 'EventDate'>, Partial<Pick<DiagnosisTreatment, 'Diagnoses'>> {
  MultiTreatments?: readonly GivenLine[] | null
}

export function treatmentsIn({ UID, EventDate, Diagnoses, MultiTreatments }: Readonly<Given>, { source }: Words): AnimalTreatment[] {
  return (MultiTreatments ?? []).map((line, index) => {
    const first = laterBy(EventDate, Number(line.Delay) || 0, 'Days')
    const dates = line.Course ? getTreatmentDates(first, line as Course) : [first]
    return {
      ID: idOf(`${UID} ${EventDate} ${index}`), StartDate: first, EndDate: dates.at(-1) ?? first, Treatment: productOf(line), Volume: String(line.Quantity ?? ''), Route: line.Route ? line.Route.Name : '',
      Recurrances: dates.length, Interval: '', TreatmentReason: namesOf(Diagnoses).join(', '), ProtocolName: '', Confirmed: line.Dispensed === 'Administered' || null, Success: null, Source: source,
    }
  })
}

/** An examination of which nothing is known yet. */
export const unexamined = { ProtocolList: [], TreatmentList: [], DiagnosesList: [], Temp: null, IsCelcius: null, Resp: null, Heart: null, Notes: '' }

/** None of a record that only says what was given. */
export function examinationIn(record: Readonly<DiagnosisTreatment>): ClinicalExamination[] {
  const { EventDate, Diagnoses, Protocols, MultiTreatments, Notes, Temp, Celsius, Heart, Resp } = record
  if (!Diagnoses?.length && !Protocols?.length && !Notes && !Temp && !Heart && !Resp) return []
  return [{
    EventDate, DiagnosesList: namesOf(Diagnoses), ProtocolList: namesOf(Protocols), TreatmentList: (MultiTreatments ?? []).map(productOf), Notes: Notes ?? '',
    Temp: Temp ? record.Temperature : null, IsCelcius: Temp ? Celsius : null, Resp: Resp ? record.RespRate : null, Heart: Heart ? record.HeartRate : null,
  }]
}
