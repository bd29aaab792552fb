// Whole cases on a load: how many cases a quantity makes, and the arrows to one more or less. Proposed quantities are rounded up to whole cases, but
// half a case or less is proposed as single units, except of OEM parts.
import { roundToCase } from '../../session/index.ts'
import { counted, html, type Markup } from '../../theme/index.ts'
import { toThousandth } from '../figures.ts'
import { caseOf, isOemPart, oemCaseSnap } from '../parts.ts'
import { figure, type LoadLine } from './ticket.ts'

const twoDecimals = (n: number) => Number(n.toFixed(2))
/** For instance “2.5 cases”. `size`: the units in a case. */
const casesWords = (qty: number, size: number) => `${twoDecimals(qty / size)} case${qty === size ? '' : 's'}`

/** What is said of a line's cases: “2 cases”, “2.5 of 12” or, while the box is blank, “12/case”. */
function caseNote(size: number, value: string): string {
  if (!value.trim()) return `${size}/case`
  const cases = figure(value) / size
  return Number.isInteger(cases) ? counted(cases, 'case') : `${twoDecimals(cases)} of ${size}`
}

/** A button for one case more or less. `to`: the quantity that it leads to; null if there is nothing to take off. */
function arrow(step: 1 | -1, to: number | null, title: string): Markup {
  const words = `${step > 0 ? '▲' : '▼'} ${to ?? ''}`
  return html`<button type="button" class="btn sm" data-step="${step}" data-to="${to}" title="${title}"${to === null && html` disabled`}>${words}</button>`
}

/** How many cases a line has, with two arrows. The arrows never move, so that a second tap hits the same one. */
export function caseCellHtml({ cq }: Pick<LoadLine, 'cq'>, value: string): Markup {
  if (!cq || cq < 2) return html`<span class="note">—</span>`
  const isBlank = !value.trim()
  const down = isBlank ? null : roundToCase(figure(value), cq, -1)
  const up = isBlank ? cq : roundToCase(figure(value), cq, 1)!
  const downTitle =
    down === null
      ? 'Nothing to take off'
      : down
        ? `Down to ${casesWords(down, cq)}`
        : 'Down to nothing — takes the line off'
  const arrows = html`${arrow(-1, down, downTitle)}${arrow(1, up, `Up to ${casesWords(up, cq)}`)}`
  return html`<div class="cases"><span class="note">${caseNote(cq, value)}</span>${arrows}</div>`
}

/** Rounds up to whole cases. If half a case or less is needed, rounds up to single units instead. */
const halfCaseUp = (qty: number, size: number | null): number =>
  size && size >= 2 && qty > size / 2 ? Math.ceil(qty / size) * size : Math.ceil(qty)

/** The quantity to request when the van lacks `need` of a part. */
export function requestFor(part: string, need: number, size = caseOf(part)): string {
  const qty = halfCaseUp(toThousandth(need), size)
  return String(isOemPart(part) ? oemCaseSnap(qty, size) : qty)
}
