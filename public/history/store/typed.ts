// What a store types here is its books. It is saved as soon as its box is left, one figure after the other; what could not be saved stays.
import { guard } from '../../page/index.ts'
import { rnConfirm } from '../../theme/index.ts'

/** Writes a figure, calls `landed` as soon as it is stored, and draws it. */
type Save = (text: string, landed: () => void) => Promise<unknown>

interface Typed {
  text: string
  save: Save
  isUnderWay: boolean
}

/** What was typed and is not stored yet, by the names of its boxes. */
const unsaved = new Map<string, Typed>()
let last = Promise.resolve()

/** Somebody else comes in. */
export const forgetTyped = (): void => unsaved.clear()

/** What a box shows: its stored figure, unless somebody typed another one. */
export const shownIn = (name: string, stored: string): string => unsaved.get(name)?.text ?? stored

/** Fills a box that stays. What is being typed counts once it is left. */
export function fillBox(box: HTMLInputElement, stored: string): void {
  if (box !== document.activeElement) box.value = shownIn(box.name, stored)
}

/** Saves what stands in a box, after everything that was typed before it. */
export function keep({ name, value, validity }: HTMLInputElement, save: Save): void {
  // A lone sign reads as nothing, and nothing would clear the figure.
  queue(name, validity.badInput ? '?' : value, save)
}

function queue(name: string, text: string, save: Save): void {
  const typed = { text, save, isUnderWay: true }
  unsaved.set(name, typed)
  // Typed anew meanwhile: that comes next.
  const isNewest = () => unsaved.get(name) === typed
  const landed = () => {
    if (isNewest()) unsaved.delete(name)
  }
  last = last
    .catch(() => {})
    .then(async () => {
      if (isNewest()) await save(text.trim(), landed)
    })
    .finally(() => {
      typed.isUnderWay = false
    })
}

/** Whoever goes on right after typing waits for the save, and is asked only where it failed. */
async function mayGo(): Promise<boolean> {
  await last
  return (
    !unsaved.size ||
    rnConfirm('Leave without saving what you typed?\n\nSome figures could not be saved. They are kept nowhere else.', {
      ok: 'Leave without saving',
      cancel: 'Stay',
      danger: true,
    })
  )
}

export function wireTyping(): void {
  // What could not be saved is tried again when something answers, and when its box is left again.
  addEventListener('rn-data-again', () => {
    for (const [name, { text, save, isUnderWay }] of unsaved) if (!isUnderWay) queue(name, text, save)
  })
  document.addEventListener('focusout', ({ target }) => {
    if (!(target instanceof HTMLInputElement)) return
    const typed = unsaved.get(target.name)
    if (typed && !typed.isUnderWay && typed.text === target.value) keep(target, typed.save)
  })
  guard({ isDirty: () => unsaved.size > 0, ask: mayGo })
}
