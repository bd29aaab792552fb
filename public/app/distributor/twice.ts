// Lists calls whose goods a store has signed for on two documents, until one of these is void or an admin says that both are right.
import { whyNot } from '../../data/index.ts'
import { client, refusal, tell, withControlsOff } from '../../page/index.ts'
import { rnDocTitle, rnIsAdmin } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { changed, page, whenChanged } from '../state.ts'
import type { Rollup } from './sums.ts'

/** A call whose goods a store has signed for on more than one document (`docs`). */
type BilledTwice = Rollup['twice'][number]

function callRow({ account_id, docs }: BilledTwice, i: number): Markup {
  const stores = [...page.ACCT_BY.values()].flat()
  const store = stores.find(({ id }) => id === account_id)
  const links = docs.map(
    (doc, nth) =>
      html`${nth > 0 && ' and '}<a href="invoice.html?t=${store?.territory_id}&i=${doc.id}">${rnDocTitle(doc)}</a>`,
  )
  return html`<li>
    <span class="words"><b>${store?.name}</b> · ${links}</span>
    ${rnIsAdmin(page.ME?.role) && html`<button type="button" class="btn" data-call="${i}">Both are right</button>`}
  </li>`
}

function drawTwice(): void {
  $('twiceCard').hidden = !page.TWICE.length
  draw($('twiceList'), html`${page.TWICE.map(callRow)}`)
}

/** Notes that a call's documents are right, although they seem to bill the same goods. Then the call is not listed any more. */
async function acceptBoth(call: BilledTwice): Promise<void> {
  const ids = call.docs.map(({ id }) => id)
  // oxlint-disable-next-line fieldhand/one-way -- an admin says that both documents are right
  const answer = await client.from('rn_invoices').update({ billed_twice: false }).in('id', ids).select('id')
  const why = refusal(answer, ids.length)
  tell('twiceMsg', why === null ? '' : whyNot('', why))
  if (why !== null) return
  page.TWICE = page.TWICE.filter(one => one !== call)
  await changed('rollup')
}

/** The list of calls that were billed twice. */
export const billedTwice: HomeCard = {
  wire() {
    whenChanged(['rollup'], drawTwice)
    $('twiceList').addEventListener('click', event => {
      const button = (event.target as Element).closest<HTMLButtonElement>('[data-call]')
      const call = page.TWICE[Number(button?.dataset.call)]
      if (button && call) void withControlsOff([button], () => acceptBoth(call))
    })
  },
}
