// Databases as a released version has left them, for tests of the upgrade.
import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Engine } from '../../backend/engine.ts'
import { migrate, migrationsDir } from '../../backend/migrate.ts'
import { releasedIn } from '../../backend/released.ts'
import { freshEngine } from './kit.ts'

/** Puts the migrations that a version knew into a folder. */
export function copyMigrationsOf(version: string, dir: string): void {
  const released = [...releasedIn()]
  const last = released.findLastIndex(([, { since }]) => since === version)
  mkdirSync(dir)
  for (const [name] of released.slice(0, last + 1))
    if (name !== 'platform.sql') copyFileSync(join(migrationsDir, name), join(dir, name))
}

export async function booksOf(version: string): Promise<Engine> {
  const folder = mkdtempSync(join(tmpdir(), 'fieldhand-books-'))
  const dir = join(folder, 'migrations')
  copyMigrationsOf(version, dir)
  const engine = await freshEngine({ blank: true })
  await migrate(engine.pool, dir)
  rmSync(folder, { recursive: true })
  return engine
}
