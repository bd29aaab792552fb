// A fingerprint of all that a build is made from. Dates wouldn't do: a file of another version may be newer or older.
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'

/** The folder of the whole project. */
const root = join(import.meta.dirname, '..')

/** The file in each build that keeps the fingerprint of its sources. It isn't served to anybody. */
export const fingerprintFile = '.sources'

export function sourcesFingerprint(): string {
  const mark = createHash('sha256')
  const add = (path: string) => {
    mark.update(`${path}\n`)
    if (statSync(path).isDirectory()) for (const name of readdirSync(path).sort()) add(join(path, name))
    else mark.update(readFileSync(path))
  }
  for (const name of ['public', 'vite.config.ts', 'package-lock.json']) add(join(root, name))
  return mark.digest('hex')
}
