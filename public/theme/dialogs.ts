// A message that has to be dismissed, and a question: the application's own, in place of the browser's `alert` and `confirm`.
import { hideDialog, showDialog } from './dialog.ts'
import { draw, element, html, type Markup } from './html.ts'
import { paragraphs, readQuestion, type QuestionOptions } from './question.ts'

/** For each open dialog, the function that hands on its answer. */
const resolvers = new Map<HTMLDialogElement, (answer: string) => void>()

function close(dialog: HTMLDialogElement, answer: string): void {
  const settle = resolvers.get(dialog)
  resolvers.delete(dialog)
  void hideDialog(dialog)
  settle?.(answer)
}

function makeDialog(id: string): HTMLDialogElement {
  const dialog = element<HTMLDialogElement>(html`<dialog id="${id}" class="ask noprint" role="alertdialog"
    aria-labelledby="${id}Title" aria-describedby="${id}Text"><div class="box"></div></dialog>`)
  dialog.addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (button) close(dialog, button.value)
  })
  document.body.append(dialog)
  return dialog
}

interface DialogContent {
  title: string
  body: Markup
  buttons: Markup
  /** The value of the button that has the focus at first. */
  first: string
  /** Escape does nothing. */
  isFirm?: boolean
}

/** Answers the value of the button that was pressed; '' after Escape or Back, or when the same dialog is needed for something else. */
export function rnAsk(id: string, { title, body, buttons, first, ...ways }: DialogContent): Promise<string> {
  const dialog = (document.getElementById(id) as HTMLDialogElement | null) ?? makeDialog(id)
  close(dialog, '')
  draw(
    dialog.firstElementChild!,
    html`
    <h2 id="${id}Title">${title}</h2>
    <div id="${id}Text">${body}</div>
    <div class="row end">${buttons}</div>`,
  )
  return new Promise(answer => {
    resolvers.set(dialog, answer)
    showDialog(dialog, {
      ...ways,
      leave: () => close(dialog, ''),
      first: dialog.querySelector<HTMLElement>(`[value=${first}]`),
      hasEntry: false,
    })
  })
}

const asParagraphs = (texts: string[]) => html`${texts.map(text => html`<p>${text}</p>`)}`

/** Shows a message until somebody has dismissed it. */
export async function rnSay(title: string, body?: string): Promise<void> {
  await rnAsk('rnSay', {
    title,
    body: asParagraphs(paragraphs(body)),
    buttons: html`<button type="button" id="rnSayOk" class="btn go" value="ok">OK</button>`,
    first: 'ok',
  })
}

/**
 * Asks a question, and answers whether the person agreed. The first paragraph of `message` is the heading. It should begin with the act, such as
 * "Delete", which then labels the button.
 */
export async function rnConfirm(message?: string, options?: QuestionOptions): Promise<boolean> {
  const { title, body, ok, cancel, danger, isCostly } = readQuestion(message, options)
  const answer = await rnAsk('rnConfirm', {
    title,
    body: asParagraphs(body),
    buttons: html`
    <button type="button" id="rnConfNo" class="btn" value="no">${cancel}</button>
    <button type="button" id="rnConfYes" class="btn ${danger ? 'danger' : 'go'}" value="yes">${ok}</button>`,
    first: isCostly ? 'no' : 'yes',
  })
  return answer === 'yes'
}
