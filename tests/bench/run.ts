// `npm run bench` measures speed. Most results compare two things of the same run, or count something, so that they also hold on a busy machine.
// Words choose what is measured: `npm run bench -- 'rep: a shelf'`, `npm run bench -- waits invoice`. Pages after five years of use are measured only
// by `npm run bench -- years`.
import { startPostgres } from '../postgres.ts'

/** One result. */
export interface Finding {
  name: string
  /** What was measured: usually how many times as long something takes as what it is compared with. */
  ratio: number
  /** The bench fails above this. */
  limit: number
  /** What the result comes from, one line each. It is shown only above the limit. */
  why?: string[]
}
/** Whether somebody wants what has this name to be measured. */
export type Wanted = (name: string) => boolean

const words = process.argv.slice(2).map(word => word.toLowerCase())
const isWanted: Wanted = name => words.every(word => name.toLowerCase().includes(word))

/**
 * Starts a Postgres server unless `DATABASE_URL` names one, and answers how to stop it. Two benches need none: waits are the same on every database,
 * and memory is that of the embedded one.
 */
async function readyServer(): Promise<() => void> {
  if (process.env.DATABASE_URL || ['waits', 'memory'].includes(words[0]!)) return () => {}
  const postgres = await startPostgres()
  if (!postgres) throw new Error('The benches at size need a Postgres server: install one, or name it in DATABASE_URL.')
  process.env.DATABASE_URL = postgres.url
  return postgres.stop
}

const stop = await readyServer()
const [
  { benchWaits },
  { benchRaise },
  { benchRest },
  { benchSize },
  { benchImport },
  { benchList },
  { benchDraw },
  { benchTyping },
  { benchYears },
  { benchMemory },
  { benchTablet },
] = await Promise.all([
  import('./waits.ts'),
  import('./raise.ts'),
  import('./rest.ts'),
  import('./size.ts'),
  import('./import.ts'),
  import('./list.ts'),
  import('./draw.ts'),
  import('./typing.ts'),
  import('./years.ts'),
  import('./memory.ts'),
  import('./tablet.ts'),
])
const all = [
  benchWaits,
  benchRaise,
  benchRest,
  benchSize,
  benchImport,
  benchList,
  benchDraw,
  benchTyping,
  benchMemory,
  benchTablet,
]
/** Benches that run alone if their name is the first word. `years` never runs otherwise. */
const alone = { waits: benchWaits, raise: benchRaise, years: benchYears, memory: benchMemory, tablet: benchTablet }[
  words[0] ?? ''
]
const benches = alone ? [alone] : all

const figure = (ratio: number) => (Number.isInteger(ratio) ? String(ratio) : ratio.toFixed(2)).padStart(6)

let over = 0
try {
  for (const bench of benches) {
    for await (const { name, ratio, limit, why = [] } of await bench(isWanted)) {
      if (ratio > limit) over += 1
      console.log(`${ratio > limit ? '✗' : '✓'} ${figure(ratio)}  (at most ${limit})  ${name}`)
      if (ratio > limit) for (const [i, line] of why.entries()) console.log(`${String(i + 1).padStart(12)}. ${line}`)
    }
  }
} finally {
  stop()
}
console.log(over ? `\n${over} over their limit` : '\nAll within their limits')
process.exitCode = over ? 1 : 0
