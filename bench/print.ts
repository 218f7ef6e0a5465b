import { setTimeout as pause } from 'node:timers/promises'

export interface Figure {
  name: string
  figure: number
  unit: string
  limit: number
  /** What the limit is: an aim, or the rival measured in the same run. */
  beside: string
}

const minutes = 8

/** A page that waits for what never comes would hold up all others. */
const inTime = <T>(work: Promise<T>): Promise<T> =>
  Promise.race([work, pause(minutes * 60_000).then(() => Promise.reject(new Error(`Not finished after ${minutes} minutes`)))])

const missed: string[] = []
for (const file of process.argv.slice(2)) {
  const area = file.replace('.ts', '')
  console.log(`\n${area}`)
  try {
    const { run } = (await import(`./${file}`)) as { run(): Promise<Figure[]> }
    for (const { name, figure, unit, limit, beside } of await inTime(run())) {
      const [shown, bound] = [figure, limit].map((value) => `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`)
      const line = `${name.padEnd(61)} ${shown!.padStart(9)}   ${beside} ${bound}`
      const isKept = figure <= limit
      if (!isKept) missed.push(line)
      console.log(`  ${isKept ? ' ' : '!'} ${line}`)
    }
  } catch (failure) {
    // The other figures don't depend on it.
    missed.push(`${area}: not measured`)
    console.error(failure)
  }
}
console.log(missed.length ? `\nMissed:\n  ${missed.join('\n  ')}` : '\nAll within their limits.')
process.exit(missed.length ? 1 : 0)
