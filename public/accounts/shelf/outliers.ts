// Finds incentives that differ from those of the territory's other accounts, where all of these pay the same. The shelf only marks them.
import { batches, isLive, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { page } from '../state.ts'
import { shelf } from './lines.ts'
import { num } from './pricing.ts'

/** What an account pays its people for selling a part, in dollars. */
interface LineIncentives {
  account_id: string
  part_no: string
  advisor_incentive: number | null
  tech_incentive: number | null
}

/** By part number: a note for each incentive of this account that differs from the one that all others pay. */
function outliersIn(rows: LineIncentives[], account: string): Map<string, string> {
  // By part, then by account: the advisor's and the technician's share, as "5/3".
  const byPart = new Map<string, Map<string, string>>()
  for (const row of rows) {
    const [advisor, tech] = [num(row.advisor_incentive) ?? 0, num(row.tech_incentive) ?? 0]
    if (advisor + tech <= 0) continue
    const part = row.part_no.trim().toUpperCase()
    const sharesByAccount = byPart.get(part) ?? new Map<string, string>()
    if (!sharesByAccount.has(row.account_id)) sharesByAccount.set(row.account_id, `${advisor}/${tech}`)
    byPart.set(part, sharesByAccount)
  }
  const found = new Map<string, string>()
  for (const [part, sharesByAccount] of byPart) {
    const ownShares = sharesByAccount.get(account)
    const otherShares = [...sharesByAccount].filter(([id]) => id !== account).map(([, pair]) => pair)
    const areAlike = otherShares.length > 1 && otherShares.every(pair => pair === otherShares[0])
    if (ownShares && areAlike && ownShares !== otherShares[0])
      found.set(part, `${otherShares.length} other accounts pay ${otherShares[0]} here`)
  }
  return found
}

export async function loadIncentiveOutliers(): Promise<void> {
  const accountId = shelf.of
  const partNumbers = [...new Set(shelf.SHELF.map(({ part_no }) => part_no.trim().toUpperCase()).filter(Boolean))]
  const accounts = page.ACCTS.map(({ id }) => id)
  if (!partNumbers.length || accounts.length < 3) return
  const answers = await Promise.all(
    batches(accounts, 80).flatMap(some =>
      batches(partNumbers, 80).map(of =>
        rnFetchAll(() =>
          client
            .from('rn_account_products')
            .select('account_id, part_no, advisor_incentive, tech_incentive')
            .in('account_id', some)
            .in('part_no', of),
        ),
      ),
    ),
  )
  // With some accounts unread, nobody can say what the rest of the territory pays.
  if (shelf.of !== accountId || !answers.every(isLive)) return
  shelf.OUTLIERS = outliersIn(
    answers.flatMap(({ data }) => data),
    accountId,
  )
}
