// Every territory has a throw-away account for goods that are given away, written off or taken apart: none of them count as revenue.
// An account is one if `internal_kind` is set in its settings, whatever its name is.
import { RN_INTERNAL, rnInternalName } from '../../session/index.ts'
import type { Row } from '../../data/index.ts'
import { counted } from '../../theme/index.ts'
import type { Store, Territory } from '../state.ts'

/** What `page` knows of all territories: `ACCT_BY` has the stores by territory, `SETT_BY` the settings by store, `VANS` the vans by territory. */
interface Organisation {
  TERRS: Territory[]
  ACCT_BY: Map<string, Store[]>
  SETT_BY: Map<string, Pick<Row<'rn_account_settings'>, 'internal_kind'>>
  VANS: Map<string | null, unknown> | null
}

/** A throw-away account that a territory lacks, and the name that it will get. */
export interface MissingAccount {
  territory: Territory
  kind: string
  name: string
}
/** Throw-away accounts that earlier versions of Fieldhand made: those to delete, and those to rename, each with its new name. */
export interface StaleAccounts {
  drop: Store[]
  rename: { account: Store; name: string }[]
}

/** Finds the throw-away accounts that territories lack. */
export function internalMissing({ TERRS, ACCT_BY, SETT_BY }: Organisation): MissingAccount[] {
  // Whether a territory has its throw-away account of this kind.
  const has = ({ id }: Territory, kind: string) =>
    ACCT_BY.get(id)?.some(account => SETT_BY.get(account.id)?.internal_kind === kind)
  return TERRS.flatMap(territory =>
    Object.keys(RN_INTERNAL)
      .filter(kind => !has(territory, kind))
      .map(kind => ({ territory, kind, name: rnInternalName(territory.name, kind) })),
  )
}

/** Finds the territories that have no van. A territory gets one when it is created, but that may have failed. */
export const withoutVan = ({ TERRS, VANS }: Organisation): Territory[] =>
  VANS ? TERRS.filter(({ id }) => !VANS.has(id)) : []

/** The throw-away accounts that still have the name they were made with. They are renamed together with their territory. */
export const namedAfter = ({ id, name }: Territory, { ACCT_BY, SETT_BY }: Omit<Organisation, 'TERRS'>) =>
  Object.keys(RN_INTERNAL).flatMap(kind =>
    (ACCT_BY.get(id) ?? [])
      .filter(account => SETT_BY.get(account.id)?.internal_kind === kind && account.name === rnInternalName(name, kind))
      .map(account => ({ account, kind })),
  )

/**
 * Throw-away accounts that earlier versions of Fieldhand made. `drop`: two kinds that are no longer used. `rename`: those with an old name or
 * another territory's.
 */
export function internalStale({ TERRS, ACCT_BY, SETT_BY }: Organisation): StaleAccounts {
  const stale: StaleAccounts = { drop: [], rename: [] }
  // Whether a name is the one that some territory's throw-away account gets from this page.
  const isGeneratedName = (name: string) => TERRS.some(territory => name === rnInternalName(territory.name, 'writeoff'))
  for (const account of [...ACCT_BY.values()].flat()) {
    const kind = SETT_BY.get(account.id)?.internal_kind
    if (kind === 'equipment' || kind === 'promo') stale.drop.push(account)
    const territory = kind === 'writeoff' && TERRS.find(({ id }) => id === account.territory_id)
    // The name that the throw-away account should have.
    const name = territory && rnInternalName(territory.name, 'writeoff')
    if (
      name &&
      account.name !== name &&
      (account.name === `${territory.name} Write-off` || isGeneratedName(account.name))
    ) {
      stale.rename.push({ account, name })
    }
  }
  return stale
}

/**
 * The words on the button that creates and tidies throw-away accounts; null when there is nothing to do. The button also creates missing vans, but
 * names them only if no account is missing. The question after the press names everything.
 */
export function internalOffer(organisation: Organisation): string | null {
  const missing = internalMissing(organisation).length
  const vans = withoutVan(organisation).length
  const { drop, rename } = internalStale(organisation)
  const isTidy = !drop.length && !rename.length
  if (!missing && !vans && isTidy) return null
  // How many throw-away accounts there should be.
  const all = Object.keys(RN_INTERNAL).length * organisation.TERRS.length
  if (missing === all && isTidy) return 'Create the throw-away accounts'
  if (missing) return `Create ${counted(missing, 'missing throw-away account')}`
  return vans ? `Create ${counted(vans, 'missing van')}` : 'Tidy the throw-away accounts'
}

/** The question before throw-away accounts are created, renamed and deleted. `vanless`: territories that get a van, too. */
export function internalQuestion(
  missing: MissingAccount[],
  { drop, rename }: StaleAccounts,
  vanless: Territory[] = [],
): string {
  const part = (heading: string, lines: string[]) =>
    lines.length ? [[heading, ...lines.map(line => `  ${line}`)].join('\n')] : []
  const createWords = `CREATE ${missing.length}, flagged as the territory's own so nothing sold to them counts as revenue:`
  const removeWords =
    `REMOVE ${counted(drop.length, 'equipment and promo account')} from the earlier shapes ` +
    '(a machine on loan belongs to the equipment register, not an account) — only if nothing is on them:'
  return [
    ...part(
      createWords,
      missing.map(({ name }) => name),
    ),
    ...part(
      `CREATE ${counted(vanless.length, 'van')}, without which a territory has no inventory:`,
      vanless.map(({ name }) => name),
    ),
    ...part(
      `RENAME ${rename.length}:`,
      rename.map(({ account, name }) => `${account.name} → ${name}`),
    ),
    ...part(
      removeWords,
      drop.map(({ name }) => name),
    ),
    'Go ahead?',
  ].join('\n\n')
}
