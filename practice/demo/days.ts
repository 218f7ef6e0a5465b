import type { WallTime } from '@/core/dates'

const two = (value: number): string => String(value).padStart(2, '0')

/** The local midnight some days away from another. */
export const addDays = (from: Date, days: number): Date => new Date(from.getFullYear(), from.getMonth(), from.getDate() + days)

export const dateText = (date: Date): string => `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`

/** Counts calendar days, whatever the clocks do. */
export const dayNumber = (date: Date): number => Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / 86_400_000

/** The Monday that a week's demo data are counted from: within a week nothing shifts. */
export const startOfWeek = (date: Date): Date => addDays(date, -((date.getDay() + 6) % 7))

/** Wall times some days before one date. A herd needs hundreds of thousands of them, so each day is worked out once. */
export class Calendar {
  private readonly days = new Map<number, string>()

  constructor(readonly start: Date) {}

  ago(days: number, hour = 9, minute = 0): WallTime {
    let day = this.days.get(days)
    if (!day) this.days.set(days, day = dateText(addDays(this.start, -days)))
    return `${day}T${two(hour)}:${two(minute)}:00.0000000`
  }
}
