// `npm run types`: writes what follows from the migrations, which is the client's types and `supabase/schema/`. With `--check` it only says whether
// both are current.
import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { PGlite } from '@electric-sql/pglite'
import { btree_gist } from '@electric-sql/pglite/contrib/btree_gist'
import { PGLiteSocketServer } from '@electric-sql/pglite-socket'
import { openEngine } from './engine.ts'
import { schemaOf } from './schema.ts'

/** The folder of the whole project. */
const root = join(import.meta.dirname, '..')
/** The folder with the SQL of each table, view and function, which is only for reading. */
const schema = join(root, 'supabase/schema')

/** The text of each file that is made from the migrations, by its path. */
async function generate(): Promise<Map<string, string>> {
  const engine = await openEngine()
  const files = new Map(Array.from(await schemaOf(engine.pool), ([name, text]) => [join(schema, name), text]))
  /** A copy of the database that the tool below can reach through a port. */
  const db = await PGlite.create({ loadDataDir: await engine.dump!(), extensions: { btree_gist } })
  await engine.close()
  const server = new PGLiteSocketServer({ db, port: 0, host: '127.0.0.1', maxConnections: 10 })
  await server.start()
  try {
    const address = `postgres://postgres:postgres@${server.getServerConn()}/postgres`
    const { stdout } = await promisify(execFile)(
      join(root, 'node_modules/.bin/supabase'),
      ['gen', 'types', '--lang', 'typescript', '--db-url', address, '--schema', 'public'],
      { maxBuffer: 2 ** 26, env: { ...process.env, SUPABASE_TELEMETRY_DISABLED: '1', DO_NOT_TRACK: '1' } },
    )
    // The program `supabase` prints messages before the types, and writes all columns of a table on one line.
    const types = stdout
      .slice(stdout.indexOf('export type Json'))
      .trim()
      .replace(/,(?="\w+"\??:)/g, ',\n')
      .replace(/^[ \t]+|[ \t]+$/gm, '')
      .replace(/\n{2,}/g, '\n')
    return files.set(
      join(root, 'public/data/database.ts'),
      `// Made from the migrations by \`npm run types\`.\n${types}\n`,
    )
  } finally {
    await server.stop()
    await db.close()
  }
}

const files = await generate()
if (!process.argv.includes('--check')) {
  rmSync(schema, { recursive: true, force: true })
  for (const [path, text] of files) {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
} else {
  const schemaFiles = readdirSync(schema, { recursive: true, encoding: 'utf8' }).filter(name => name.endsWith('.sql'))
  const isCurrent = ([path, text]: [string, string]) => existsSync(path) && readFileSync(path, 'utf8') === text
  if (![...files].every(isCurrent) || schemaFiles.some(name => !files.has(join(schema, name)))) {
    console.error('The migrations have moved on: run `npm run types`.')
    process.exitCode = 1
  }
}
