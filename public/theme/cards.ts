// Cards fold down to their heading and open again at a tap.
import { repairScreen, rnScreenOpen, rnScreenWanted, rnShutSet } from './screens.ts'

/** A tap on one of these doesn't fold the card in which it lies. */
const controls = 'a, button, input, select, textarea, label'
/** The cards that listen for taps already. */
const wired = new WeakSet<HTMLElement>()

const headOf = (card: Element) => card.querySelector(':scope > .head')

/**
 * Lets a card fold. It starts shut, unless somebody has opened it on this page; `_startShut` is ignored. May be called again after each redraw.
 */
export function rnMakeCollapsible(which: HTMLElement | string | null, _startShut?: boolean): void {
  const card = typeof which === 'string' ? document.getElementById(which) : which
  const heading = card && headingOf(card)
  if (!card || !heading) return
  card.classList.toggle('shut', !rnShutSet().has(`!${card.id}`))
  card.classList.add('coll')
  heading.dataset.collapsible = ''
  heading.tabIndex = 0
  repairScreen(card)
  if (wired.has(card)) return
  wired.add(card)
  card.addEventListener('click', event => {
    const target = event.target as Element
    // The second click of a double click is ignored: it may hit the card only because a button there has just gone.
    if (event.detail > 1 || target.closest(controls)) return
    if (card.classList.contains('shut') || headOf(card)?.contains(target)) toggle(card)
  })
  card.addEventListener('keydown', event => {
    if ((event.key !== 'Enter' && event.key !== ' ') || !(event.target as Element).matches('[data-collapsible]')) return
    event.preventDefault()
    toggle(card)
  })
  card.addEventListener('input', event => {
    const box = event.target as Element
    if (!card.classList.contains('shut') || !headOf(card)?.contains(box)) return
    if (!(box.matches('select') && rnScreenWanted())) toggle(card)
  })
}

/** The heading in the card's head. A card with only an `h2` gets a head around it, and around the `.sub` line after it. */
function headingOf(card: Element): HTMLElement | null {
  const head = headOf(card)
  if (head) return head.querySelector('h1, h2')
  const heading = card.querySelector<HTMLElement>(':scope > h2')
  if (!heading) return null
  const made = document.createElement('div')
  made.className = 'head'
  const next = heading.nextElementSibling
  heading.replaceWith(made)
  made.append(heading, ...(next?.matches('.sub') ? [next] : []))
  return heading
}

function toggle(card: HTMLElement): void {
  if (card.classList.contains('rnScreen')) return
  const shut = card.classList.toggle('shut')
  if (shut) rnShutSet().delete(`!${card.id}`)
  else rnShutSet().add(`!${card.id}`)
  if (!shut && rnScreenWanted()) rnScreenOpen(card)
}
