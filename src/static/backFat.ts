/** A line of the back-fat charts: millimetres of fat against days since calving. */
export interface BackFatLine {
  label: string
  strokeColor: string
  pointColor: string
  pointStrokeColor: string
  pointDot: boolean
  pointDotStrokeWidth: number
  data: { x: number; y: number }[]
}

/** The least fat that a cow should carry, in whole hundredths: added up as fractions, the upper line would miss the measured values. */
const leastHundredths = (day: number): number => Math.round(100 * (15.5642549 - 0.0869572126 * day + 0.000517709876 * day ** 2 - 0.000000754762173 * day ** 3))

const line = (color: string, hundredthsAbove: number): BackFatLine => ({
  label: '',
  strokeColor: color,
  pointColor: color,
  pointStrokeColor: '#FFF',
  pointDot: false,
  pointDotStrokeWidth: 0,
  data: Array.from({ length: 361 }, (_, day) => ({ x: day, y: (leastHundredths(day) + hundredthsAbove) / 100 })),
})

/** The band in which a cow's back fat should lie. The charts tell its two lines apart by their colours. */
export const minBFLine = line('#575757', 0)
export const maxBFLine = line('#575758', 200)

export type BackFatScore = 'BELOW' | 'TARGET' | 'ABOVE'

/** How a measured depth lies to the band; null outside the first 360 days and without a valid depth. */
export function backFatScore(daysSinceCalving: number, depth: number): BackFatScore | null {
  const least = minBFLine.data[daysSinceCalving]?.y
  const most = maxBFLine.data[daysSinceCalving]?.y
  if (least === undefined || most === undefined || daysSinceCalving === 360 || !(depth >= 0)) return null
  if (depth < least) return 'BELOW'
  return depth > most ? 'ABOVE' : 'TARGET'
}
