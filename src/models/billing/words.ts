import { format, res, restated, type Texts } from '@/core/texts'
import type { Billing_Advice, DeliveryNote_Product } from '@/data/contract/billing'
import { routeJSON, unitsJSON } from '@/data/libraries/lookups'
import { measureOf } from '@/static/units'
import { spanWords } from '../treatments/course'
import { amount, entryOf, getPracticeProductName, getRouteName, getServiceName, getUnitName } from '../treatments/names'

// What is said of a line or of advice, in the language of a document. Both hold names, not IDs.

export const unitIn = (name: string, texts: Texts = res): string => getUnitName(entryOf(unitsJSON.value, null, restated(name, measureOf, texts)), '', texts)

type Named = Pick<DeliveryNote_Product, 'IsProduct' | 'ProductId' | 'Description'>

/** As the practice's list calls it in that language. */
export function suppliedName({ IsProduct, ProductId: data, Description: value }: Named, texts: Texts = res): string {
  return IsProduct === 'S' ? getPracticeProductName({ data, value }, undefined, texts) : getServiceName({ data, value }, texts)
}

type Course = Pick<Billing_Advice, 'Dosage' | 'Outer' | 'Route' | 'TxFrequency' | 'FrequencyType' | 'TxDuration' | 'DurationType'>

/** "15ml by Oral, every 8 Hours for 2 Days" */
export function courseWords({ Dosage, Outer, Route, TxFrequency, FrequencyType, TxDuration, DurationType }: Course, texts: Texts = res): string {
  if (!(Dosage > 0)) return ''
  const dose = amount(Dosage, unitIn(Outer, texts), texts).replace(' ', '')
  const route = Route ? getRouteName(entryOf(routeJSON.value, null, Route), texts) : ''
  const course = TxFrequency > 0 && TxDuration > 0 ? [spanWords(TxFrequency, FrequencyType, texts), spanWords(TxDuration, DurationType, texts)] : []
  if (!route) return course.length ? format(texts.FORMATO0FORMATCEveryFORMATO1FORMATCForFORMATO2FORMATC, dose, ...course) : dose
  return course.length
    ? format(texts.FORMATO0FORMATCByFORMATO1FORMATCEveryFORMATO2FORMATCForFORMATO3FORMATC, dose, route, ...course)
    : format(texts.FORMATO0FORMATCByFORMATO1FORMATC, dose, route)
}
