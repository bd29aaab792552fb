// `npm run bench`: ratios within one run and counts, so that they mean something on a busy machine. Words choose what is measured:
// `npm run bench -- 'rep: a shelf'`, `npm run bench -- waits invoice`. Pages after five years are measured only by `npm run bench -- years`.
import { startPostgres } from '../postgres.ts'

export interface Finding {
  name: string
  ratio: number
  limit: number
  /** Where it comes from, one line each. */
  why?: string[]
}
export type Wanted = (name: string) => boolean

const words = process.argv.slice(2).map(word => word.toLowerCase())
const isWanted: Wanted = name => words.every(word => name.toLowerCase().includes(word))

/** Waits are the same on every database, and memory is the embedded engine's: they need no server. */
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
/** Those that are run only when somebody asks for them, or alone. */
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
