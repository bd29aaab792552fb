// Asks the rep about each part of which the van holds less than was ordered: invoice it anyway, or record the missing ones as a lost sale.
import { closeModal, openModal, tidy, toThousandth } from '../../session/index.ts'
import { $, assign, draw, html } from '../../theme/index.ts'
import { draftSave } from '../draft.ts'
import { loadAccountPricing, unitValueOf } from '../pricing.ts'
import { countHint, isTooShort } from '../sheet/van.ts'
import { page, type Line } from '../state.ts'
import type { Short } from '../summary/action.ts'
import { shortLines } from '../summary/totals.ts'
import { refuse, stopIfLeft } from './outcome.ts'

/** What the rep decides about units that the van lacks. */
type Choice = 'lost' | 'invoice'

/**
 * Asks the rep about each line that the van is short of. Answers the choices by the lines' part numbers, because a part may have two lines, spelled
 * differently; null when the rep cancels.
 */
function askShort(shorts: Short[]): Promise<Map<string, Choice> | null> {
  draw(
    $('shortRows'),
    html`${shorts.map((short, i) => {
      const { part_no, by } = short
      // Whether the distributor allows that the part is billed all the same.
      const mayGo = !isTooShort(short)
      const choice = (answer: Choice, words: string, on: boolean) =>
        html`<label class="tick"><input type="radio" name="short${i}" value="${answer}"${
          on && html` checked`
        }><span>${words}</span></label>`
      return html`<fieldset><legend><b>${part_no}</b> — short ${tidy(by)} on the van</legend>
      ${choice('lost', `Lost sale — take ${tidy(by)} off and record it`, !mayGo)}
      ${mayGo ? choice('invoice', 'Invoice it anyway', true) : html`<p class="muted">more than the ${page.ALLOW_SHORT} the distributor allows short — ${countHint()} to invoice it</p>`}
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
            return [part_no, chosen === 'invoice' ? 'invoice' : 'lost']
          }),
        ),
      )
    openModal('mShort')
  })
}

/**
 * Asks the rep about lines that order more than the van holds. What the rep calls a lost sale comes off the order and is recorded on its line.
 * `isSettled`: whether the rep was asked about a line before. `accepted`: the part numbers of the lines that are billed all the same.
 */
export async function resolveShort(
  lines: Line[],
  isSettled: (line: Short) => boolean = () => false,
): Promise<{ lost: Short[]; accepted: string[] }> {
  const shorts = shortLines(lines).filter(line => !isSettled(line))
  if (!shorts.length) return { lost: [], accepted: [] }
  const [visit, account] = [page.VISIT!, page.ACCOUNT!]
  const choices = await askShort(shorts)
  if (!choices) throw refuse('Not raised — no document was made.')
  const [lost, accepted] = [
    shorts.filter(({ part_no }) => choices.get(part_no) === 'lost'),
    shorts.filter(({ part_no }) => choices.get(part_no) === 'invoice'),
  ]
  if (lost.length) await loadAccountPricing(account.id)
  stopIfLeft(visit)
  for (const { part_no, by } of lost) {
    const line = lines.find(one => one.part_no === part_no)!
    assign(line, {
      // 1 - 0.7 is slightly more than 0.3 in floating point: without rounding the call would owe that rest for good.
      ordered: toThousandth(Math.max(0, Number(line.ordered) - by)) || null,
      lost_qty: toThousandth(Number(line.lost_qty ?? 0) + by),
      lost_unit_value: unitValueOf(line),
      edited: true,
    })
  }
  if (lost.length) draftSave()
  return { lost, accepted: accepted.map(({ part_no }) => part_no) }
}
