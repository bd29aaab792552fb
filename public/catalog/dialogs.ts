// The page's own dialogs: one shows at a time, and what lies behind it is out of reach.
import { $, rnBackLayer } from '../theme/index.ts'

let showing: { dialog: HTMLElement, opener: Element | null } | null = null

function behind(outOfReach: boolean): void {
  for (const part of document.querySelectorAll<HTMLElement>('body > header, body > .wrap')) part.inert = outOfReach
}

export function openDialog(id: string, first: HTMLElement): void {
  showing = { dialog: $(id), opener: document.activeElement }
  showing.dialog.classList.add('on')
  behind(true)
  first.focus()
}

export function closeDialog(): void {
  const { dialog, opener } = showing ?? {}
  showing = null
  dialog?.classList.remove('on')
  behind(false)
  if (opener instanceof HTMLElement) opener.focus({ preventScroll: true })
}

export function wireDialogs(): void {
  rnBackLayer(() => !!showing, closeDialog, false)
  for (const button of document.querySelectorAll('.modal [data-close]')) button.addEventListener('click', closeDialog)
  document.addEventListener('keydown', event => {
    if (event.key === 'Escape' && showing) closeDialog()
    if (event.key !== 'Enter' || event.isComposing || !(event.target instanceof HTMLInputElement)) return
    showing?.dialog.querySelector<HTMLButtonElement>('.go')!.click()
  })
}
