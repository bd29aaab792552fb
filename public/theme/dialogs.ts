// One message that must be dismissed, and one question: the app's own, in place of the browser's boxes.
import { rnBackLayer } from './back.ts'
import { draw, element, html, type Markup } from './html.ts'
import { paragraphs, readQuestion, type QuestionOptions } from './question.ts'

interface Showing {
  answer: (yes: boolean) => void
  focusBefore: Element | null
}

const showing = new Map<HTMLElement, Showing>()

function close(dialog: HTMLElement, yes: boolean): void {
  const call = showing.get(dialog)
  if (!call) return
  showing.delete(dialog)
  dialog.style.display = 'none'
  if (call.focusBefore instanceof HTMLElement) call.focusBefore.focus({ preventScroll: true })
  call.answer(yes)
}

function make(id: string): HTMLElement {
  const dialog = element(html`<div id="${id}" class="ask noprint" style="display:none">
    <div class="box" role="alertdialog" aria-modal="true" aria-labelledby="${id}Title" aria-describedby="${id}Text" tabindex="-1"></div>
  </div>`)
  rnBackLayer(
    () => showing.has(dialog),
    () => close(dialog, false),
    false,
  )
  dialog.addEventListener('keydown', event => {
    if (event.key === 'Escape') {
      event.stopPropagation()
      close(dialog, false)
    }
    if (event.key === 'Tab') {
      event.preventDefault()
      const buttons = [...dialog.querySelectorAll('button')]
      const at = buttons.indexOf(document.activeElement as HTMLButtonElement)
      buttons.at((at + (event.shiftKey ? -1 : 1)) % buttons.length)!.focus()
    }
  })
  dialog.addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (button) close(dialog, !button.matches('[data-no]'))
  })
  // Pressing beside the box leaves the focus where Escape and Enter find it.
  dialog.addEventListener('mousedown', event => {
    if (event.target === dialog) event.preventDefault()
  })
  return dialog
}

function ask(id: string, title: string, body: string[], buttons: Markup, first = '[data-yes]'): Promise<boolean> {
  const dialog = document.getElementById(id) ?? make(id)
  // A call that finds the last one still showing takes its place.
  close(dialog, false)
  draw(
    dialog.firstElementChild!,
    html`
    <h2 id="${id}Title">${title}</h2>
    <div id="${id}Text">${body.map(text => html`<p>${text}</p>`)}</div>
    <div class="row end">${buttons}</div>`,
  )
  const focusBefore = document.activeElement
  // The latest one lies on top.
  document.body.append(dialog)
  dialog.style.display = ''
  dialog.querySelector<HTMLElement>(first)!.focus({ preventScroll: true })
  return new Promise(answer => showing.set(dialog, { answer, focusBefore }))
}

export async function rnSay(title: string, body?: string): Promise<void> {
  await ask(
    'rnSay',
    title,
    paragraphs(body),
    html`<button type="button" id="rnSayOk" class="btn go" data-yes>OK</button>`,
  )
}

/** The first paragraph is the heading; write it so that its first word is the act. */
export function rnConfirm(message?: string, options?: QuestionOptions): Promise<boolean> {
  const { title, body, ok, cancel, danger, costs } = readQuestion(message, options)
  return ask(
    'rnConfirm',
    title,
    body,
    html`
    <button type="button" id="rnConfNo" class="btn" data-no>${cancel}</button>
    <button type="button" id="rnConfYes" class="btn ${danger ? 'danger' : 'go'}" data-yes>${ok}</button>`,
    costs ? '[data-no]' : '[data-yes]',
  )
}
