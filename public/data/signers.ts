// Who signs at the counter: the store's parts people, known also without signal.
import { device, parsed } from '../theme/index.ts'
import type { Client } from './types.ts'

/** One of a store's people. */
export interface Signer {
  name: string | null
  /** What the person works as: `parts` for the parts department. */
  kind: string | null
  /** Since when the person no longer works there, or null. */
  retired_at: string | null
  /** The person's place in the store's list. */
  sort: number | null
}

/**
 * The name up to the first digit. Names that came from workbooks may have card numbers and birth dates behind them, which nobody at the counter may
 * see.
 */
export const rnCleanName = (name: string | null | undefined): string =>
  String(name ?? '')
    .replace(/\d.*$/s, '')
    .replace(/[\s,;:#\-/]+$/, '')
    .trim()
    .replace(/\s+/g, ' ')

/** The key under which the device keeps the names of a store's parts people. */
export const rnSignersKey = (accountId: string): string => `rn.signers.${accountId}`

/** The names of those who work in the store's parts department, each only once. */
export function rnSignerNames(roster: Signer[] | null | undefined): string[] {
  const seen = new Set<string>()
  const partsPeople = (roster ?? []).filter(person => person.kind === 'parts' && !person.retired_at)
  return partsPeople
    .map(person => rnCleanName(person.name))
    .filter(name => {
      const isLeftOut = !name || seen.has(name.toLowerCase())
      seen.add(name.toLowerCase())
      return !isLeftOut
    })
}

/** Keeps the names of a store's parts people on the device, for signing without signal. */
export function rnKeepSigners(accountId: string, roster: Signer[]): void {
  device.write(rnSignersKey(accountId), JSON.stringify(rnSignerNames(roster)))
}

/** A store's parts people, whose names the device has kept. */
export function keptSigners(accountId: string): Signer[] {
  const names = parsed<unknown>(device.read(rnSignersKey(accountId)))
  return Array.isArray(names)
    ? names.map((name, sort) => ({ name: String(name), kind: 'parts', retired_at: null, sort }))
    : []
}

/** Reads a store's people. Without an answer, these are only its parts people, whose names the device has kept. */
export async function rnLoadSigners(client: Client, accountId: string | null | undefined): Promise<Signer[]> {
  if (!accountId) return []
  try {
    const { data, error, status } = await client
      .from('rn_account_employees')
      .select('name, kind, retired_at, sort')
      .eq('account_id', accountId)
      .order('sort')
    if (!error && data && status) {
      rnKeepSigners(accountId, data)
      return data
    }
  } catch {
    // If the store's people can't be read, the names that are kept on the device are used.
  }
  return keptSigners(accountId)
}
