/*
 * Fits the shared trimming report to records whose feet are trimmed as routine or as lame. The
 * number of cows comes from latestOfEach, while the other figures run over every record given.
 */
import { format } from '@/core/texts'
import type { Trimming } from '@/models/entries/findings'
import { bandagesOn, blocksOn } from '@/models/entries/feet/sessionRecords'
import { fd_CommonDiagnoses, fd_OtherDiagnoses, fd_Treatments, hoofText } from '@/static/hoof'
import { latestOfEach } from '../entries/findings'
import { partsOn, treatmentsOn } from './trimming'

/**
 * Counts feet, not cows. A foot without a trim counts for neither reason.
 */
const trimmed = ({ feet }: Trimming, reason: 'Routine' | 'Lame'): number => feet.filter(({ trim }) => trim === reason).length

export const parts = partsOn({
  figures(cows, texts) {
    const treatments = cows.flatMap(({ feet }) => feet.flatMap(treatmentsOn))
    const count = (reason: 'Routine' | 'Lame'): number => cows.reduce((sum, cow) => sum + trimmed(cow, reason), 0)
    const figures = [
      [texts.Cows, latestOfEach(cows).length],
      [texts.Routine, count('Routine')],
      [texts.Lame, count('Lame')],
      [texts.Blocks, blocksOn(treatments)],
      [texts.Bandages, bandagesOn(treatments)],
    ] as const
    return figures.map(([label, value]) => ({ label, value: String(value) }))
  },
  // Their order is that of the columns in the foot map.
  lesions: () => [...fd_CommonDiagnoses, ...fd_OtherDiagnoses],
  treatments: () => fd_Treatments,
  nameOf: ({ Name }, texts) => hoofText(Name, texts),
  /** A cow counts once for the number of feet on which she was trimmed. */
  counted(cow, texts) {
    const [routine, lame] = [trimmed(cow, 'Routine'), trimmed(cow, 'Lame')]
    // The number is part of the ID, so cows with 2 routine feet are tallied apart from those with
    // 3. Treatments get their translated name here, because the table of treatments shows Name as
    // it is.
    return [
      ...(routine ? [{ ID: `${routine} routine`, Name: format(texts.RoutineTrimFORMATO0FORMATCFeet, routine) }] : []),
      ...(lame ? [{ ID: `${lame} lame`, Name: format(texts.LameTrimFORMATO0FORMATCFeet, lame) }] : []),
      ...cow.feet.flatMap(treatmentsOn).map(({ ID, Name }) => ({ ID, Name: hoofText(Name, texts) })),
    ]
  },
})
