// Keeps the fingerprints of released migrations in `supabase/released.txt`, and finds those that were changed since. Databases that we don't see have
// run these migrations, and never run them again, so every change has to be a new file.
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fingerprintOf, migrations, migrationsDir } from './migrate.ts'

/** The fingerprints of the migrations in a folder, by the name of the file. */
const fingerprintsIn = (dir: string) =>
  new Map(migrations(dir).map(({ file, text }) => [basename(file), fingerprintOf(text)]))

/** The path of `released.txt`, which is beside the folder of the migrations. */
const listFileOf = (dir: string) => join(dir, '../released.txt')

/**
 * The released migrations by file name: the fingerprint of each (`mark`), and the version that it first went out with. Empty before the first
 * release.
 */
export function releasedIn(dir = migrationsDir): Map<string, { mark: string; since: string }> {
  const list = listFileOf(dir)
  const lines = existsSync(list) ? readFileSync(list, 'utf8').trim().split('\n') : []
  return new Map(
    lines.map(line => {
      const [name, mark, since] = line.split(' ') as [string, string, string]
      return [name, { mark, since }]
    }),
  )
}

/** What is wrong with the migrations, in sentences: all that would make existing databases differ from new ones. */
export function faultsIn(dir = migrationsDir): string[] {
  const releasedMigrations = releasedIn(dir)
  /** The fingerprints that the migrations have now, by file name. */
  const marks = fingerprintsIn(dir)
  const fileNames = [...marks.keys()]
  /** The place of the last migration that was released; -1 if none was. */
  const lastReleased = fileNames.findLastIndex(name => releasedMigrations.has(name))
  return [
    ...[...releasedMigrations]
      .filter(([name, { mark }]) => marks.get(name) !== mark)
      .map(([name]) => `${name} was released: put it back as it was, and write what changes into a new file.`),
    ...fileNames
      .slice(0, Math.max(lastReleased, 0))
      .filter(name => !releasedMigrations.has(name))
      .map(name => `${name} comes before what was released: let \`npx supabase migration new\` name it.`),
  ]
}

/** Notes the fingerprints of all migrations that there are. From then on, none of these may change. */
export function release(version: string, dir = migrationsDir): void {
  const faults = faultsIn(dir)
  if (faults.length) throw new Error(faults.join('\n'))
  const released = releasedIn(dir)
  const lines = [...fingerprintsIn(dir)].map(
    ([name, mark]) => `${name} ${mark} ${released.get(name)?.since ?? version}\n`,
  )
  writeFileSync(listFileOf(dir), lines.join(''))
}

// `npm version` runs this file.
if (process.argv[1] === import.meta.filename) release(process.env.npm_new_version!)
