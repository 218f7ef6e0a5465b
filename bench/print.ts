export interface Figure {
  name: string
  figure: number
  unit: string
  limit: number
  /** What the limit is: an aim, or the rival measured in the same run. */
  beside: string
}

let failed = false
for (const file of process.argv.slice(2)) {
  console.log(`\n${file.replace('.ts', '')}`)
  const { run } = (await import(`./${file}`)) as { run(): Promise<Figure[]> }
  try {
    for (const { name, figure, unit, limit, beside } of await run()) {
      const [shown, bound] = [figure, limit].map((value) => `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`)
      console.log(`  ${figure <= limit ? ' ' : '!'} ${name.padEnd(56)} ${shown!.padStart(12)}   ${beside} ${bound}`)
    }
  } catch (failure) {
    // The other figures don't depend on it.
    failed = true
    console.error(failure)
  }
}
process.exit(failed ? 1 : 0)
