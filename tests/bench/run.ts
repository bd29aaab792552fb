// `npm run bench`: ratios within one run, so that they mean something on a busy machine. `npm run bench -- 'rep: a shelf'` measures some alone.
import { startPostgres } from '../postgres.ts'

const given = process.env.DATABASE_URL
const postgres = given ? { url: given, stop: () => {} } : await startPostgres()
if (!postgres) throw new Error('The benches at size need a Postgres server: install one, or name it in DATABASE_URL.')
process.env.DATABASE_URL = postgres.url

const [{ benchRest }, { benchSize }, { benchImport }, { benchList }, { benchTyping }] = await Promise.all([
  import('./rest.ts'),
  import('./size.ts'),
  import('./import.ts'),
  import('./list.ts'),
  import('./typing.ts'),
])
let over = 0
try {
  for (const bench of [benchRest, benchSize, benchImport, benchList, benchTyping]) {
    for (const { name, ratio, limit } of await bench(process.argv[2] ?? '')) {
      if (ratio > limit) over += 1
      console.log(`${ratio > limit ? '✗' : '✓'} ${ratio.toFixed(2).padStart(6)}  (at most ${limit})  ${name}`)
    }
  }
} finally {
  postgres.stop()
}
console.log(over ? `\n${over} over their limit` : '\nAll within their limits')
process.exitCode = over ? 1 : 0
