// Keys of this installation: made on first start, kept in the data folder, readable by its owner only.
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

export interface Keys {
  /** What browsers send along. It opens nothing by itself. */
  publishable: string
  /** What the edge functions hold: passes all row rules. */
  secret: string
  /** Signs the tokens of those who are signed in. */
  signing: string
}

export const newKeys = (): Keys => ({
  publishable: 'sb_publishable_' + randomBytes(18).toString('base64url'),
  secret: 'sb_secret_' + randomBytes(24).toString('base64url'),
  signing: randomBytes(48).toString('base64url'),
})

export function keysIn(file: string): Keys {
  if (existsSync(file)) return JSON.parse(readFileSync(file, 'utf8')) as Keys
  const keys = newKeys()
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  writeFileSync(file, JSON.stringify(keys, null, 2) + '\n', { mode: 0o600 })
  return keys
}
