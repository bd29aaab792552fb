// Keys of this installation: made on first start, kept in the data folder, readable by its owner only.
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { stopWith } from './settings.ts'

export interface Keys {
  /** The key that browsers send with their requests. By itself it gives no access. */
  publishable: string
  /** The key of the edge functions. Row rules don't apply to it. */
  secret: string
  /** Signs the tokens of those who are signed in. */
  signing: string
}

export const newKeys = (): Keys => ({
  publishable: 'sb_publishable_' + randomBytes(18).toString('base64url'),
  secret: 'sb_secret_' + randomBytes(24).toString('base64url'),
  signing: randomBytes(48).toString('base64url'),
})

/** Reads the keys from a file. If there is no such file, new keys are made and written to it. */
export function keysIn(file: string): Keys {
  if (!existsSync(file)) {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    writeWhole(file, JSON.stringify(newKeys(), null, 2) + '\n')
  }
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as Keys
  } catch {
    return stopWith(
      `The keys in ${file} are damaged. Put the file back from a copy, or delete it: everybody signs in again then.`,
    )
  }
}

/** Writes a secret so that it is there whole or not at all, also when the disk is full. */
export function writeWhole(file: string, text: string): void {
  writeFileSync(`${file}.new`, text, { mode: 0o600, flush: true })
  renameSync(`${file}.new`, file)
}
