// Where the wording of an agreement goes on on the next sheet, under the name of its document. On the screen it reads on as it was typed.
import { assign, element, html } from '../theme/index.ts'

/** What was typed in one go and is taller than that goes on wherever it wraps. So much of the end stays with the signatures. */
const [tall, together] = [120, 50]

export const wordingOf = (sheet: Element) => sheet.querySelector<HTMLElement>('.agreement')

/** What matches becomes an element of its own; the text stays. */
function cut(text: Element, piece: RegExp): HTMLElement[] {
  const parts = text.textContent
    .split(piece)
    .map((words, i) => (i % 2 ? assign(document.createElement('span'), { textContent: words }) : words))
  text.replaceChildren(...parts)
  return parts.filter(part => typeof part !== 'string')
}

/** Where it may go on: with each line that was typed. */
export const piecesOf = (wording: HTMLElement): HTMLElement[] =>
  cut(wording.lastElementChild!, /(.+)/).flatMap(line => {
    if (line.offsetHeight <= tall) return line
    const words = cut(line, /(\S+)/)
    line.replaceWith(...line.childNodes)
    return words
  })

export const lastOf = (wording: HTMLElement, pieces: HTMLElement[]): HTMLElement => {
  const { bottom } = wording.getBoundingClientRect()
  return pieces.find(piece => piece.getBoundingClientRect().top > bottom - together) ?? pieces.at(-1)!
}

/** From this piece on it stands on the next sheet. The heading goes with the first, and the blank lines before any other are none there. */
export function readOn(piece: HTMLElement, isFirst: boolean): Element {
  const wording = piece.closest('.agreement')!
  const name = wording.parentElement!.querySelector('.again td')!.cloneNode(true)
  const again = element(html`<span class="again"><span></span></span>`)
  again.firstElementChild!.append(...name.childNodes)
  const blank = piece.previousSibling
  if (isFirst) wording.prepend(again)
  else piece.before(again)
  if (!isFirst && blank instanceof Text) again.prepend(blank)
  return again
}

/** The wording that a page shows goes on where this one does. */
export function readOnLike(shown: Element, broken: Element): void {
  const wording = wordingOf(broken)
  for (const name of wording?.querySelectorAll('.again > span') ?? []) name.className = 'onPaper'
  if (wording) wordingOf(shown)!.replaceWith(wording)
}

/** As it was drawn. */
export function joinWording(sheet: Element): void {
  const wording = wordingOf(sheet)
  if (!wording) return
  for (const name of wording.querySelectorAll('.onPaper')) name.remove()
  const text = wording.lastElementChild!
  text.replaceChildren(text.textContent)
  wording.querySelector('.again')?.remove()
}
