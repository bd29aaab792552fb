// Breaks the wording of a long agreement into sheets, each under the name of the document. On the screen it is in one piece, as it was typed.
import { assign, element, html } from '../theme/index.ts'

/** In pixels. A paragraph taller than `tall` may be broken at any word. The last `together` pixels of the wording stay on the signatures' sheet. */
const [tall, together] = [120, 50]

export const wordingOf = (sheet: Element) => sheet.querySelector<HTMLElement>('.agreement')

/** Puts each match of `piece` into an element of its own, whose place can be measured. The text stays the same. */
function wrapPieces(text: Element, piece: RegExp): HTMLElement[] {
  const parts = text.textContent
    .split(piece)
    .map((words, i) => (i % 2 ? assign(document.createElement('span'), { textContent: words }) : words))
  text.replaceChildren(...parts)
  return parts.filter(part => typeof part !== 'string')
}

/** The pieces of an agreement's wording at which a new sheet may begin: each typed line, or each word of a very tall one. */
export const piecesOf = (wording: HTMLElement): HTMLElement[] =>
  wrapPieces(wording.lastElementChild!, /(.+)/).flatMap(line => {
    if (line.offsetHeight <= tall) return line
    const words = wrapPieces(line, /(\S+)/)
    line.replaceWith(...line.childNodes)
    return words
  })

/** The first piece of an agreement's wording that stays on one sheet with the signatures. */
export const lastOf = (wording: HTMLElement, pieces: HTMLElement[]): HTMLElement => {
  const { bottom } = wording.getBoundingClientRect()
  return pieces.find(piece => piece.getBoundingClientRect().top > bottom - together) ?? pieces.at(-1)!
}

/**
 * Begins a new sheet at a piece of an agreement's wording. The wording's heading goes along with its first piece. Blank lines before any other piece
 * don't show on the new sheet.
 */
export function startNewSheet(piece: HTMLElement, isFirst: boolean): Element {
  const wording = piece.closest('.agreement')!
  /** The name of the document, as it stands above the lines on further sheets. */
  const name = wording.parentElement!.querySelector('.again td')!.cloneNode(true)
  const again = element(html`<span class="again"><span></span></span>`)
  again.firstElementChild!.append(...name.childNodes)
  const blank = piece.previousSibling
  if (isFirst) wording.prepend(again)
  else piece.before(again)
  if (!isFirst && blank instanceof Text) again.prepend(blank)
  return again
}

/** Gives the document `shown` the wording of `broken`, a copy that was measured and broken into sheets. */
export function breakLike(shown: Element, broken: Element): void {
  const wording = wordingOf(broken)
  for (const name of wording?.querySelectorAll('.again > span') ?? []) name.className = 'onPaper'
  if (wording) wordingOf(shown)!.replaceWith(wording)
}

/** Puts the wording of an agreement back into one piece, after it was broken into sheets for printing. */
export function undoSheetBreaks(sheet: Element): void {
  const wording = wordingOf(sheet)
  if (!wording) return
  for (const name of wording.querySelectorAll('.onPaper')) name.remove()
  const text = wording.lastElementChild!
  text.replaceChildren(text.textContent)
  wording.querySelector('.again')?.remove()
}
