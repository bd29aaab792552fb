// The van holds less than was ordered: of each part the rep says whether it is invoiced all the same, or lost.
import { client, refusal } from '../../page/index.ts'
import { closeModal, openModal } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { markSheetSaved } from '../draft.ts'
import { tidyQty } from '../figures.ts'
import type { Ordered } from '../paper/build.ts'
import { loadAccountPricing, unitValueOf } from '../pricing.ts'
import { page } from '../state.ts'
import type { Short } from '../summary/action.ts'
import { shortLines } from '../summary/totals.ts'
import { ended, refuse } from './outcome.ts'

type Choice = 'lost' | 'invoice'

export type Billable = Ordered & { lost_qty: number | null }

/** Null when the rep goes back. */
export function askShort(shorts: Short[]): Promise<Map<string, Choice> | null> {
  draw(
    $('shortRows'),
    html`${shorts.map(({ part_no, by }, i) => {
      const mayGo = by <= page.ALLOW_SHORT
      const choice = (answer: Choice, words: string, on: boolean) =>
        html`<label class="tick"><input type="radio" name="short${i}" value="${answer}"${
          on && html` checked`
        }><span>${words}</span></label>`
      return html`<fieldset><legend><b>${part_no}</b> — short ${tidyQty(by)} on the van</legend>
      ${choice('lost', `Lost sale — take ${tidyQty(by)} off and record it`, !mayGo)}
      ${mayGo ? choice('invoice', 'Invoice it anyway', true) : html`<p class="muted">more than the ${page.ALLOW_SHORT} the distributor allows short — correct the van's count to invoice it</p>`}
    </fieldset>`
    })}`,
  )
  return new Promise(resolve => {
    const settle = (answer: Map<string, Choice> | null) => {
      closeModal('mShort')
      resolve(answer)
    }
    $('shortCancel').onclick = () => settle(null)
    $('shortGo').onclick = () =>
      settle(
        new Map(
          shorts.map(({ part_no }, i) => {
            const chosen = $('shortRows').querySelector<HTMLInputElement>(`[name=short${i}]:checked`)?.value
            return [keyOf(part_no), chosen === 'invoice' ? 'invoice' : 'lost']
          }),
        ),
      )
    openModal('mShort', $('shortGo'))
  })
}

/** What the van lacks comes off the order, and is kept as lost. */
export const lostOf = (line: Pick<Billable, 'part_no' | 'ordered' | 'lost_qty'>, by: number) => ({
  ordered: Math.max(0, Number(line.ordered) - by) || null,
  lost_qty: Number(line.lost_qty ?? 0) + by,
  lost_unit_value: unitValueOf(line.part_no),
})

async function lose(line: Billable, by: number): Promise<void> {
  const figures = lostOf(line, by)
  const answer = await client.from('rn_visit_lines').update(figures).eq('id', line.id).select('id')
  const why = refusal(answer)
  if (why)
    throw refuse(
      `Could not record the lost sale on ${line.part_no}${answer.error ? `: ${why}` : ''}. Nothing was invoiced.`,
    )
  Object.assign(line, figures)
  // The next save has to tell what the rep types from here on from what has just been written.
  Object.assign(page.VISIT?.known?.rows.find(({ id }) => id === line.id) ?? {}, figures)
  const onSheet =
    page.LINES.find(({ id }) => id === line.id) ??
    page.LINES.find(({ part_no }) => keyOf(part_no) === keyOf(line.part_no))
  if (onSheet) Object.assign(onSheet, figures, { edited: true })
}

/** Answers the lines that are left to bill. */
export async function settleShort(billable: Billable[]): Promise<Billable[]> {
  const shorts = shortLines(billable)
  if (!shorts.length) return billable
  const choices = await askShort(shorts)
  if (!choices) throw refuse('Not raised — nothing was written.')
  const lost = shorts.filter(({ part_no }) => choices.get(keyOf(part_no)) === 'lost')
  if (!lost.length) return billable
  await loadAccountPricing(page.ACCOUNT!.id)
  for (const { part_no, by } of lost) {
    const line = billable.find(one => keyOf(one.part_no) === keyOf(part_no))
    if (line) await lose(line, by)
  }
  markSheetSaved()
  const left = billable.filter(({ ordered }) => ordered)
  if (left.length) return left
  throw ended(
    `Recorded as lost sales: ${lost.map(({ part_no, by }) => `${part_no} ×${tidyQty(by)}`).join(', ')}. Nothing was left on the van to invoice.`,
  )
}
