import { scores } from '@/ui/fields/choices'

const named = (from: number, to: number) => scores(from, to, 0.25).map(({ Name }) => ({ ID: Name, Name }))

/** These stand at hand; the scale goes from 0.25 to 5. */
export const usualScores = named(2, 4)
export const allScores = named(0.25, 5)
export const otherScores = allScores.filter(({ ID }) => !usualScores.some((score) => score.ID === ID))
