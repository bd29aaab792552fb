// The page's own dialogs: one shows at a time, and what lies behind it is out of reach.
import { $, rnBackLayer, rnBackLayerDone, rnBackLayerOpened } from '../theme/index.ts'

interface Showing { dialog: HTMLElement, opener: Element | null, gone?: Promise<void>, left?: () => void }

let showing: Showing | null = null

function behind(outOfReach: boolean): void {
  for (const part of document.querySelectorAll<HTMLElement>('body > header, body > .wrap')) part.inert = outOfReach
}

export function openDialog(id: string, first: HTMLElement): void {
  showing = { dialog: $(id), opener: document.activeElement }
  showing.dialog.classList.add('on')
  behind(true)
  rnBackLayerOpened()
  first.focus()
}

function hide(): void {
  const { dialog, opener, left } = showing!
  showing = null
  dialog.classList.remove('on')
  behind(false)
  if (opener instanceof HTMLElement) opener.focus({ preventScroll: true })
  left?.()
}

/** Goes back past the dialog's history entry. That takes a moment, in which a second press must not go further. */
export async function closeDialog(): Promise<void> {
  const now = showing
  if (!now) return
  now.gone ??= new Promise(left => {
    now.left = left
    rnBackLayerDone()
  })
  await now.gone
}

export function wireDialogs(): void {
  rnBackLayer(() => !!showing, hide)
  for (const button of document.querySelectorAll('.modal [data-close]')) button.addEventListener('click', () => void closeDialog())
  document.addEventListener('keydown', event => {
    if (event.key === 'Escape') void closeDialog()
    if (event.key !== 'Enter' || event.isComposing || !(event.target instanceof HTMLInputElement)) return
    showing?.dialog.querySelector<HTMLButtonElement>('.go')!.click()
  })
}
