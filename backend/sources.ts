// Stands for all that a build is made from: a younger file may be another version's, and an older one as well.
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'

const root = join(import.meta.dirname, '..')

/** A file of each build that nobody is served: what it was made from. */
export const madeFrom = '.sources'

export function sources(): string {
  const mark = createHash('sha256')
  const add = (path: string) => {
    mark.update(`${path}\n`)
    if (statSync(path).isDirectory()) for (const name of readdirSync(path).sort()) add(join(path, name))
    else mark.update(readFileSync(path))
  }
  for (const name of ['public', 'vite.config.ts', 'package-lock.json']) add(join(root, name))
  return mark.digest('hex')
}
