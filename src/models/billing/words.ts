import { format, res, restated, withinSentence, type Texts } from '@/core/texts'
import type { Billing_Advice, DeliveryNote_Product } from '@/data/contract/billing'
import { routeJSON, unitsJSON } from '@/data/libraries/lookups'
import { measureOf } from '@/static/units'
import { repeatedWords } from '../treatments/course'
import { entryOf, getPracticeProductName, getRouteName, getServiceName, getUnitName, inUnits } from '../treatments/names'

// What is said of a line or of advice, in the language of a document. Both hold names, not IDs.

export const unitIn = (name: string, texts: Texts = res): string => getUnitName(entryOf(unitsJSON.value, null, restated(name, measureOf, texts)), '', texts)

type Named = Pick<DeliveryNote_Product, 'IsProduct' | 'ProductId' | 'Description'>

/** As the practice's list calls it in that language. */
export function suppliedName({ IsProduct, ProductId: data, Description: value }: Named, texts: Texts = res): string {
  return IsProduct === 'S' ? getPracticeProductName({ data, value }, undefined, texts) : getServiceName({ data, value }, texts)
}

type Course = Pick<Billing_Advice, 'Dosage' | 'Outer' | 'Route' | 'TxFrequency' | 'FrequencyType' | 'TxDuration' | 'DurationType'>

/** "15 ml by oral, every 8 hours for 2 days" */
export function courseWords({ Dosage, Outer, Route, TxFrequency, FrequencyType, TxDuration, DurationType }: Course, texts: Texts = res): string {
  if (!(Dosage > 0)) return ''
  const dose = inUnits(Dosage, unitIn(Outer, texts), undefined, texts)
  const route = Route ? withinSentence(getRouteName(entryOf(routeJSON.value, null, Route), texts), texts) : ''
  const course = { Course_Every: TxFrequency, Course_Every_Duration: FrequencyType, Course_For: TxDuration, Course_For_Duration: DurationType }
  return [route ? format(texts.FORMATO0FORMATCByFORMATO1FORMATC, dose, route) : dose, repeatedWords(course, texts)].filter(Boolean).join(', ')
}
