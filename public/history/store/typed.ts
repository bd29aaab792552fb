// Saves what a store types as soon as its box is left, one figure after the other. What could not be saved stays in its box.
import { guardUnsavedWork } from '../../page/index.ts'
import { rnConfirm } from '../../theme/index.ts'

/** Writes a figure, calls `noteSaved` as soon as it is stored, and draws it. */
type Save = (text: string, noteSaved: () => void) => Promise<unknown>

/** What was typed in a box, and how it is saved. */
interface Typed {
  text: string
  save: Save
  /** Whether the text is being saved, or waits for its turn. False after a save that failed. */
  isUnderWay: boolean
}

/** What was typed and is not stored yet, by the names of its boxes. */
const unsaved = new Map<string, Typed>()
/** Resolves when all figures that were typed so far are saved or refused. */
let lastSave = Promise.resolve()

/** The box that somebody is typing in, until its figure is on its way. */
let typing: HTMLInputElement | null = null
/** Leaves the box that somebody is typing in, and so saves it. */
export const leaveBox = (): void => typing?.blur()

/** Forgets what was typed. To be called when somebody else has signed in. */
export const forgetTyped = (): void => unsaved.clear()

/** Whether a box keeps its text when the figures are read again: somebody is typing in it, or its figure is not saved yet. */
export const keepsText = (name: string): boolean =>
  unsaved.has(name) || (document.activeElement as HTMLInputElement | null)?.name === name

/** What a box shows: its stored figure, unless somebody typed another one. */
export const shownIn = (name: string, stored: string): string => unsaved.get(name)?.text ?? stored

/** The classes of a box. `unsaved` marks a figure that could not be saved. */
export const boxClasses = (name: string): string => (unsaved.get(name)?.isUnderWay === false ? 'num unsaved' : 'num')

/** Shows a newly read figure in a box of the page, unless somebody is typing there or has typed a figure that is not saved yet. */
export function fillBox(box: HTMLInputElement, stored: string): void {
  if (box !== document.activeElement) box.value = shownIn(box.name, stored)
}

/** Saves the text of a box, once all that was typed before it is saved or refused. */
export function saveBox({ name, value: text }: Pick<HTMLInputElement, 'name' | 'value'>, save: Save): void {
  const typed = { text, save, isUnderWay: true }
  unsaved.set(name, typed)
  // False if somebody has typed in the box again since. The newer text is then saved instead.
  const isNewest = () => unsaved.get(name) === typed
  const noteSaved = () => {
    if (isNewest()) unsaved.delete(name)
  }
  lastSave = lastSave
    .catch(() => {})
    .then(async () => {
      if (isNewest()) await save(text.trim(), noteSaved)
    })
    .finally(() => {
      typed.isUnderWay = false
      for (const box of document.querySelectorAll(`input[name="${CSS.escape(name)}"]`))
        box.classList.toggle('unsaved', unsaved.has(name))
    })
}

/** Sends again what could not be saved. With `host`, only what was typed in a box that this element has, too. */
export function sendAgain(host?: Element): void {
  for (const [name, { text: value, save, isUnderWay }] of unsaved)
    if (!isUnderWay && (!host || host.querySelector(`[name="${CSS.escape(name)}"]`))) saveBox({ name, value }, save)
}

/** Whether somebody may leave the page. After typing, they wait for the save, and are asked only if it failed. */
async function mayGo(): Promise<boolean> {
  leaveBox()
  await lastSave
  return (
    !unsaved.size ||
    rnConfirm('Leave without saving what you typed?\n\nSome figures could not be saved, and will be lost.', {
      ok: 'Leave without saving',
      cancel: 'Keep working',
      danger: true,
    })
  )
}

export function wireTyping(): void {
  addEventListener('rn-data-again', () => sendAgain())
  document.addEventListener('input', ({ target }) => {
    const box = target as HTMLInputElement
    if (box.name && box.closest('#cproCard, #shopCard')) typing = box
  })
  // Once the box's own handler has passed the figure to `saveBox`, nobody counts as typing there any more.
  document.addEventListener('change', ({ target }) => {
    if (target === typing && unsaved.has(typing!.name)) typing = null
  })
  document.addEventListener('focusout', ({ target }) => {
    if (!(target instanceof HTMLInputElement)) return
    if (target === typing) typing = null
    // A figure that could not be saved is sent again when somebody leaves its box again.
    const typed = unsaved.get(target.name)
    if (typed && !typed.isUnderWay && typed.text === target.value) saveBox(target, typed.save)
  })
  guardUnsavedWork({ isDirty: () => !!typing || unsaved.size > 0, ask: mayGo })
}
