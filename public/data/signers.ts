// Who signs at the counter: the store's parts people, known also without signal.
import { device, parsed } from '../theme/index.ts'
import type { Client } from './types.ts'

export interface Signer {
  name: string | null
  kind: string | null
  retired_at: string | null
  sort: number | null
}

/** The bare name: workbooks left card numbers and birth dates behind some, which nobody at the counter may see. */
export const rnCleanName = (name: string | null | undefined): string =>
  String(name ?? '')
    .replace(/\d.*$/s, '')
    .replace(/[\s,;:#\-/]+$/, '')
    .trim()
    .replace(/\s+/g, ' ')

export const rnSignersKey = (accountId: string): string => `rn.signers.${accountId}`

const sameName = (name: string | null | undefined) => rnCleanName(name).toLowerCase()

export function rnSignerNames(roster: Signer[] | null | undefined): string[] {
  const seen = new Set<string>()
  const parts = (roster ?? []).filter(person => person.kind === 'parts' && !person.retired_at)
  return parts
    .map(person => rnCleanName(person.name))
    .filter(name => {
      const known = !name || seen.has(name.toLowerCase())
      seen.add(name.toLowerCase())
      return !known
    })
}

export async function rnLoadSigners(client: Client, accountId: string | null | undefined): Promise<Signer[]> {
  if (!accountId) return []
  const key = rnSignersKey(accountId)
  try {
    const { data, error, status } = await client
      .from('rn_account_employees')
      .select('name, kind, retired_at, sort')
      .eq('account_id', accountId)
      .order('sort')
    if (!error && data && status) {
      device.write(key, JSON.stringify(rnSignerNames(data)))
      return data
    }
  } catch {
    // The device's list stands in.
  }
  const names = parsed<unknown>(device.read(key))
  return Array.isArray(names)
    ? names.map((name, sort) => ({ name: String(name), kind: 'parts', retired_at: null, sort }))
    : []
}

/** Adds who signed to the store's parts people. Null when there is nothing to add, '' when added, else the sentence why not. */
export async function rnRememberSigner(
  client: Client,
  roster: Signer[],
  accountId: string | null | undefined,
  distributorId: string,
  name: string | null | undefined,
): Promise<string | null> {
  const typed = (name ?? '').trim().replace(/\s+/g, ' ')
  if (!typed || !accountId || !sameName(typed) || roster.some(person => sameName(person.name) === sameName(typed)))
    return null
  const sort = roster.length ? Math.max(...roster.map(person => Number(person.sort) || 0)) + 1 : 0
  const { data, error } = await client
    .from('rn_account_employees')
    .insert({
      id: crypto.randomUUID(),
      account_id: accountId,
      distributor_id: distributorId,
      name: typed,
      kind: 'parts',
      sort,
      source: 'signature',
      active: true,
    })
    .select('id')
    .maybeSingle()
  // Browsers send a request once more when its answer is lost: the first one has landed then.
  const isThere = error?.code === '23505'
  if (!data && !isThere)
    return `${typed} was not added to this account's parts people${error?.message ? `: ${error.message}` : '.'}`
  roster.push({ name: typed, kind: 'parts', retired_at: null, sort })
  return ''
}
