// Writes the client's types from the migrations: `npm run types`. With `--check` it only says whether they are current.
import { execFile } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { PGlite } from '@electric-sql/pglite'
import { btree_gist } from '@electric-sql/pglite/contrib/btree_gist'
import { PGLiteSocketServer } from '@electric-sql/pglite-socket'
import { openEngine } from './engine.ts'
import { migrate } from './migrate.ts'

const root = join(import.meta.dirname, '..')
const file = join(root, 'public/data/database.ts')

async function generate(): Promise<string> {
  const engine = await openEngine()
  await migrate(engine.pool)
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
    // The tool talks before it begins, and writes a table's columns on one line.
    const types = stdout
      .slice(stdout.indexOf('export type Json'))
      .trim()
      .replace(/,(?="\w+"\??:)/g, ',\n')
      .replace(/^[ \t]+|[ \t]+$/gm, '')
      .replace(/\n{2,}/g, '\n')
    return `// Made from the migrations by \`npm run types\`.\n${types}\n`
  } finally {
    await server.stop()
    await db.close()
  }
}

const types = await generate()
if (!process.argv.includes('--check')) writeFileSync(file, types)
else if (readFileSync(file, 'utf8') !== types) {
  console.error('The migrations have moved on: run `npm run types`.')
  process.exitCode = 1
}
