// Money that was taken on documents that were voided later. It pays for the store's next invoice, unless the rep says that it was not kept.
import { askKept, tell } from '../../page/index.ts'
import { spokenWay } from '../../session/index.ts'
import { $, html, type Markup } from '../../theme/index.ts'
import { money } from '../figures.ts'
import { load } from '../load.ts'
import { page } from '../state.ts'
import { runAct } from '../writing.ts'

/** A line for each payment whose document was voided later, with a button to say whether the money was kept. */
export const waitingHtml = (): Markup[] =>
  page.WAITING.map(({ id, account_id, document_no, method, reference, amount }) => {
    const from = [
      page.ACCTS.get(account_id),
      document_no,
      [spokenWay(method), reference].filter(Boolean).join(' '),
    ].join(' · ')
    return html`<p class="line gold noprint"><span>From a void document, for the next invoice: ${from}</span> <b>${money(amount)}</b>
      <button type="button" class="btn sm" data-kept="${id}">Kept?</button></p>`
  })

async function askIfKept(id: string): Promise<void> {
  const said = await askKept(page.WAITING.filter(one => one.id === id))
  await load(page.WEEK)
  tell('roaMsg', ...said)
}

export function wireWaiting(): void {
  $('coverSales').addEventListener('click', ({ target }) => {
    const id = (target as Element).closest<HTMLElement>('[data-kept]')?.dataset.kept
    if (id) void runAct(() => askIfKept(id))
  })
}
