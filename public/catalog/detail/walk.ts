// Lets people type a column of figures without the mouse: Enter saves and opens the next product, with the cursor in the same box. Nobody has to wait
// for the page: keys that are pressed while a save runs are meant for the next product, and are typed when it shows.
import { $, selectText } from '../../theme/index.ts'
import { rowAfter } from '../list/rows.ts'
import { page, whenChanged } from '../state.ts'
import { save, tellSave } from './save.ts'
import { selectProduct } from './select.ts'

/** Keys that are meant for products that don't show yet: Enter, or a function that types the key. */
let heldKeys: ('Enter' | (() => unknown))[] = []
/** Whether Enter was pressed for the product on the screen. Further keys are then for the next product. */
let isEnterPressed = false
/** Whether the form is just now getting the keys that somebody pressed before it showed this product. */
let isTypingHeldKeys = false
/** Whether something was typed since the last Enter. */
let hasTyped = false
/** When Enter was last pressed for another product. */
let enterAt = -Infinity

/** Whether a key is for a later product than the one on screen. */
const isForLaterProduct = () => !isTypingHeldKeys && (isEnterPressed || heldKeys.length > 0)

function holdKey(event: Event, key: () => unknown): void {
  event.preventDefault()
  heldKeys.push(key)
}

/** Saves and goes on to the next product. While that is under way, another Enter is kept for later. */
function pressEnter(): void {
  const last = heldKeys.at(-1)
  const now = performance.now()
  // A double press doesn't skip a product, neither while the first one's save runs nor right after it.
  if (page.WALKING ? (last ? last === 'Enter' : !hasTyped) : !hasTyped && now - enterAt < 250) return
  enterAt = now
  if (page.WALKING) heldKeys.push('Enter')
  else void saveAndGoOn()
}

/** Saves and opens the next product, once for each Enter that was pressed. */
async function saveAndGoOn(): Promise<void> {
  page.WALKING = true
  try {
    for (let goesOn = true; goesOn; goesOn = (await saveAndNext()) && !!heldKeys.shift()) hasTyped = false
  } finally {
    heldKeys = []
    isEnterPressed = page.WALKING = false
  }
}

/** Saves the product, and opens the next one. Answers whether the next one is open. */
async function saveAndNext(): Promise<boolean> {
  isEnterPressed = true
  await page.SAVING
  // A save needs the kit contents, which may not have been read yet.
  if (page.SEL && page.FORM_OF !== page.SEL.id) await selectProduct(page.SEL.id)
  const isSaved = await save()
  const next = rowAfter(page.SEL?.id)
  if (isSaved && next) {
    await selectProduct(next.id)
    return page.SEL?.id === next.id
  }
  if (isSaved) tellSave('Saved — that was the last one in this list.', 'ok', false)
  // No other product opens, so the cursor leaves the form: somebody who types on without looking would change this product.
  if ($('form').contains(document.activeElement)) $('save').focus({ preventScroll: true })
  return false
}

/** Types into the form the keys that somebody pressed before it showed this product, up to the next Enter. */
function typeHeldKeys(): void {
  isEnterPressed = false
  if (!$('form').contains(document.activeElement)) {
    if (heldKeys.some(key => key !== 'Enter'))
      tellSave('What you typed after Enter was not entered: choose a box and type it again.')
    heldKeys = []
  }
  isTypingHeldKeys = true
  while (heldKeys.length && heldKeys[0] !== 'Enter') (heldKeys.shift() as () => unknown)()
  isTypingHeldKeys = false
}

/** Does what a held key does. */
const retype = ({ inputType, data }: InputEvent): boolean =>
  document.execCommand(inputType.startsWith('delete') ? 'delete' : 'insertText', false, data ?? '')

/** Moves the cursor to the next box of the form (1), or to the one before (-1), as Tab does: past the buttons beside the parts of a kit. */
function goToBox(step: number): void {
  const boxes = [...$('form').querySelectorAll<HTMLElement>(':is(input, select, button:not(.part *)):enabled')].filter(
    box => box.checkVisibility(),
  )
  const box = boxes[boxes.indexOf(document.activeElement as HTMLElement) + step]
  box?.focus()
  if (box instanceof HTMLInputElement) box.select()
}

export function wireWalk(): void {
  const form = $('form')
  whenChanged(['shown'], typeHeldKeys)
  form.addEventListener('input', () => {
    hasTyped = true
  })
  form.addEventListener('beforeinput', event => {
    if (isForLaterProduct()) holdKey(event, () => retype(event))
  })
  form.addEventListener('keydown', event => {
    const { key, target, isComposing, shiftKey } = event
    if (isComposing || !page.CANEDIT || !(target instanceof HTMLInputElement)) return
    if (key === 'Enter') {
      event.preventDefault()
      pressEnter()
    } else if (isForLaterProduct()) {
      if (key === 'Tab') holdKey(event, () => goToBox(shiftKey ? -1 : 1))
      if (key === ' ' && target.type === 'checkbox')
        holdKey(event, () => (document.activeElement as HTMLElement).click())
    }
  })
  // As in every table of figures, a price is selected when its box is entered.
  $('prices').addEventListener('focusin', ({ target }) => selectText(target as HTMLInputElement))
  // The page's own keypad causes no keyboard events, so its keys are held back here.
  document.addEventListener(
    'pointerdown',
    event => {
      const button = (event.target as Element).closest<HTMLElement>('.rn-keypad [data-key]')
      if (!button || !isForLaterProduct()) return
      event.preventDefault()
      event.stopPropagation()
      if (button.dataset.key === 'Enter') pressEnter()
      else
        heldKeys.push(() => button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, cancelable: true })))
    },
    true,
  )
}
