/*
 * Puts the measurements of an animal into one line and leaves out those that are missing.
 */
import { res, type Texts } from '@/core/texts'
import { measuredOn, type BookAnimal } from '@/models/caseBook/case'
import { withItsComma } from '@/static/figures'

/** "39.5 °C · 90/min · 120 kg" */
export function measureWords(animal: BookAnimal, texts: Texts = res): string {
  const { Celsius, Temperature, HeartRate, RespRate } = measuredOn(animal)
  // The first three drop out only when null, so a rate of 0 would show; a weight of 0 or an empty
  // one does not.
  return withItsComma(
    [
      Temperature !== null && `${Temperature} ${Celsius ? '°C' : '°F'}`,
      HeartRate !== null && `${texts.HeartRate} ${HeartRate}`,
      RespRate !== null && `${texts.Respiration} ${RespRate}`,
      animal.Weight && `${animal.Weight} kg`,
    ].filter(Boolean).join(' · '),
  )
}
