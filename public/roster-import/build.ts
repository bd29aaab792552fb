// Works out what the chosen workbook would do to the stores' people, and does so again after every choice that changes it.
import { boxOf } from '../page/index.ts'
import { device, parsed } from '../theme/index.ts'
import { dealersOf, type DealerChoices } from './dealers/match.ts'
import { gather } from './paid.ts'
import { planOf, type StaffKind } from './plan/plan.ts'
import { changed, page } from './state.ts'

/** Where the device keeps which store each dealership is, as the rep has chosen for this territory. */
const choicesKey = () => `rn.bankMap.${page.TERR}`

/** Reads which store each dealership is, as the rep has chosen on this device. */
export function readChoices(): void {
  const stored = parsed<DealerChoices>(device.read(choicesKey()))
  page.MAP = stored && typeof stored === 'object' ? stored : {}
}

/** Notes which store a dealership is. `dealer`: its `dealerKey`. `account`: the store's id, `skip` to leave the people out, or empty. */
export function chooseAccount(dealer: string, account: string): void {
  page.MAP[dealer] = account
  device.write(choicesKey(), JSON.stringify(page.MAP))
  build()
}

/**
 * Works out from the workbook who was paid, and what the import would do with them. Does nothing until a workbook and the territory's stores are
 * read.
 */
export function build(): void {
  if (!page.BOOK || !page.TERR) return
  page.PAID = gather(page.BOOK.tabs, boxOf('since').value, new Date().getFullYear(), page.BOOK.payoutSide)
  page.DEALERS = dealersOf(page.PAID.people)
  void changed('paid')
  makePlan()
}

/** Works out anew what the import would do with everybody who was paid. */
export function makePlan(): void {
  if (!page.PAID) return
  page.PLAN = planOf(page.PAID.people, {
    accounts: page.ACCTS,
    roster: page.ROSTER,
    choices: page.MAP,
    kept: page.KEEP,
    kind: boxOf('kind').value as StaffKind,
  })
  void changed('plan')
}
