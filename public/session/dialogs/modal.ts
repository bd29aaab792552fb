// A page's own dialogs, which stand in its markup as `modal`. What lies behind an open one is out of reach, for the keyboard and for those
// who listen too.
import { $, rnBackLayer, rnBackLayerLeft, rnBackLayerOpened } from '../../theme/index.ts'

const openers = new Map<string, Element | null>()

const topmost = () => [...document.querySelectorAll('.modal.on')].at(-1)

/** The button that Back and Escape press: the open dialog's own way out, unless a question or a shared dialog lies over it. */
const wayOut = () =>
  document.querySelector('.ask:not([style*=none]), .framed.on')
    ? null
    : topmost()?.querySelector<HTMLElement>('[data-back]')
let isWired = false
/** Back is closing the dialog, and has spent its history entry. */
let byBack = false

function keepBehind(): void {
  const top = topmost()
  for (const part of document.querySelectorAll<HTMLElement>('body > header, body > .wrap, body > .modal'))
    part.inert = !!top && part !== top
}

/** Answers whether the dialog went: one that is at work stays. */
function goBack(): boolean {
  const dialog = topmost()!
  byBack = true
  wayOut()!.click()
  byBack = false
  return !dialog.matches('.on')
}

function wire(): void {
  if (isWired) return
  isWired = true
  rnBackLayer(() => !!wayOut(), goBack)
  document.addEventListener('keydown', event => {
    if (event.key === 'Escape') wayOut()?.click()
  })
}

export function openModal(id: string, first?: HTMLElement): void {
  wire()
  const dialog = $(id)
  if (!dialog.matches('.on')) {
    openers.set(id, document.activeElement)
    dialog.classList.add('on')
    dialog.querySelector('.body')?.scrollTo(0, 0)
    rnBackLayerOpened()
  }
  keepBehind()
  first?.focus()
}

export function closeModal(id: string): void {
  const dialog = $(id)
  if (!dialog.matches('.on')) return
  dialog.classList.remove('on')
  keepBehind()
  if (!byBack) void rnBackLayerLeft()
  const opener = openers.get(id)
  if (opener instanceof HTMLElement) opener.focus({ preventScroll: true })
}
