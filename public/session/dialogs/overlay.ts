// The frame of the shared dialogs. Each kind has one `dialog` element, made at its first use.
import { markClean, mayDiscard } from './leaving.ts'
import { draw, element, hideDialog, html, showDialog, type Markup } from '../../theme/index.ts'

/** What a dialog shows. */
interface Frame<Result> {
  title: string
  content: Markup
  /** The dialog's buttons. One of them must have the name `cancel`: it closes the dialog. */
  buttons: Markup
  /** The result when somebody just closes the dialog. */
  result: Result
}

export interface Dialog<Result> {
  /** The `dialog` element, and the panel in it with all that the dialog shows. */
  overlay: HTMLElement
  panel: HTMLElement
  /** The result if the dialog is closed now. */
  result: Result
  /** Finds one of the dialog's controls by its name. */
  part: <E extends HTMLElement = HTMLInputElement>(name: string) => E
  /** Shows a message in the line above the dialog's buttons. */
  say: (words: Markup | string) => void
  isOpen: () => boolean
  close: () => void
  /** Resolves with the result once the dialog is closed. */
  closed: Promise<Result>
  /** Runs a save. Until it is answered, nothing can be pressed, typed or closed, so that the answer fits what the dialog shows. */
  whileSaving: <T>(write: () => PromiseLike<T>) => Promise<T>
}

/** How long a request may keep somebody in a dialog: the wifi of a store may take the request and never answer. */
export const timeLimit = (seconds = 15): AbortSignal => AbortSignal.timeout(seconds * 1000)

/** For each kind of dialog that is open, the function that closes it. */
const openDialogs = new Map<string, () => void>()

function makeOverlay(id: string): HTMLDialogElement {
  const overlay = element<HTMLDialogElement>(
    html`<dialog id="${id}" class="modal framed" aria-labelledby="${id}Title"><div class="box"></div></dialog>`,
  )
  document.body.append(overlay)
  return overlay
}

/** Shows a dialog. If a dialog of the same kind is still open, it is closed first. Escape and Back ask before they throw away what was typed. */
export function openDialog<Result>(id: string, { title, content, buttons, result }: Frame<Result>): Dialog<Result> {
  openDialogs.get(id)?.()
  const overlay = (document.getElementById(id) as HTMLDialogElement | null) ?? makeOverlay(id)
  const panel = overlay.firstElementChild as HTMLElement
  draw(
    panel,
    html`<h2 id="${id}Title">${title}</h2>${content}
    <div class="acts"><p class="msg" role="alert"></p><div class="row end">${buttons}</div></div>`,
  )
  markClean(id)

  /** Resolves `closed`. */
  let settle: (result: Result) => void
  const closed = new Promise<Result>(resolve => {
    settle = resolve
  })
  let isSaving = false
  function end(): void {
    openDialogs.delete(id)
    void hideDialog(overlay).then(() => settle(dialog.result))
    draw(panel, html``)
  }
  function close(): void {
    if (!isSaving && dialog.isOpen()) end()
  }
  const messageLine = panel.querySelector('.acts > .msg')!
  const dialog: Dialog<Result> = {
    overlay,
    panel,
    result,
    closed,
    close,
    part: <E extends HTMLElement>(name: string) => panel.querySelector<E>(`[name=${name}]`)!,
    say: words => draw(messageLine, html`${words}`),
    isOpen: () => openDialogs.get(id) === end,
    async whileSaving(write) {
      const controls = [
        ...panel.querySelectorAll<HTMLButtonElement | HTMLInputElement>(':is(button, input, select, textarea):enabled'),
      ]
      const pressedButton = document.activeElement
      isSaving = true
      for (const control of controls) control.disabled = true
      try {
        return await write()
      } finally {
        isSaving = false
        for (const control of controls) control.disabled = false
        // A control that is disabled loses the focus. Here it gets the focus back, unless the sign-in card has taken it meanwhile.
        if (pressedButton instanceof HTMLElement && document.activeElement === document.body)
          pressedButton.focus({ preventScroll: true })
      }
    },
  }
  dialog.part('cancel').addEventListener('click', close)
  openDialogs.set(id, end)
  showDialog(overlay, { leave: close, mayLeave: () => isSaving || mayDiscard(id) })
  return dialog
}
