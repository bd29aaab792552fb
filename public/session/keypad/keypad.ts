// Number boxes on a touch screen take their input from a keypad of our own: the device's keyboard covers half of the page, and its Next
// key never reaches the page. Our keypad works on every page, because it fires the same events as typing.
import { addStyle, device, element, html, layerOf, noteButtonSwap } from '../../theme/index.ts'
import { rnKeepInView } from './keep-in-view.ts'
import css from './keypad.css?inline'
import { ERASE, SIGN, typeKey } from './keys.ts'

/** Under this key the device notes `on` or `off`, if somebody has chosen. Otherwise touch screens get the keypad. */
const RN_KEYPAD_KEY = 'rn.keypad'
/**
 * For how many milliseconds the keypad stays after its box has lost the focus. A tap on a button takes the focus as it begins. If the keypad went at
 * once, the page would jump before the tap ends.
 */
const HIDE_HOLD = 350

/** The keys, row by row, each with the words on it if they differ. */
const keys: [key: string, shown?: string][] = [
  ['7'],
  ['8'],
  ['9'],
  [ERASE],
  ['4'],
  ['5'],
  ['6'],
  ['Tab', 'Tab →'],
  ['1'],
  ['2'],
  ['3'],
  ['Enter', 'Enter ↵'],
  ['.'],
  ['0'],
  [SIGN],
  ['Done'],
]

/** The keypad's element, made when a box first needs it. */
let pad: HTMLElement | null = null
/** The box that the keys type into; null as soon as the keypad begins to close. */
let currentBox: HTMLInputElement | null = null
/** Whether the next key starts a new number. */
let startsNumber = false
/** The value of the box when the keypad opened, or when the page last got a `change` event. */
let committedValue = ''
/**
 * The text that the next key adds to: what was typed, even if the page shows something else in the box. After a `change` event it is what the box
 * shows.
 */
let buf = ''
/** Runs while the keypad stays for a moment although its box has lost the focus. */
let hideTimer: number | undefined
/** When a key that moves the focus was last pressed. */
let navKeyAt = -Infinity

function rnKeypadWanted(): boolean {
  const wish = device.read(RN_KEYPAD_KEY)
  return wish ? wish === 'on' : matchMedia('(pointer: coarse)').matches
}

/** Gives our keypad to the number boxes under `root`, in place of the device's keyboard. Answers how many there are. */
function claim(root?: ParentNode | null, selector = 'input.num'): number {
  if (!rnKeypadWanted()) return 0
  const boxes = (root ?? document).querySelectorAll<HTMLInputElement>(selector)
  for (const box of boxes) {
    box.dataset.rnKeypad = ''
    box.inputMode = 'none'
    box.autocomplete = 'off'
    // A number box would open the keyboard all the same on some devices.
    box.type = 'text'
  }
  return boxes.length
}

/** Whether this is a box that has our keypad. */
const isClaimed = (target: unknown): target is HTMLInputElement =>
  target instanceof HTMLInputElement && target.dataset.rnKeypad !== undefined

function makePad(): HTMLElement {
  addStyle('rnKeypadCss', css)
  const keypad = element(html`<div class="rn-keypad" role="group" aria-label="number keypad">
    <div>${keys.map(([key, shown]) => html`<button type="button" tabindex="-1" data-key="${key}">${shown ?? key}</button>`)}</div>
  </div>`)
  keypad.addEventListener('pointerdown', event => {
    // Without this, a press on a key would take the focus from the box.
    event.preventDefault()
    const key = (event.target as Element).closest<HTMLElement>('[data-key]')?.dataset.key
    if (key) press(key)
    // A page may also send a press on Done later, without a finger (`catalog/detail/walk.ts`).
    if (key === 'Done' && event.isTrusted) eatNextClick()
  })
  // On a tablet that is turned the keypad has another height.
  addEventListener('resize', () => {
    if (!currentBox) return
    makeRoom()
    rnKeepInView(currentBox)
  })
  return keypad
}

/** Adds room below the page, as high as the keypad, so that the end of the page can be scrolled into view. */
function makeRoom(): void {
  const height = `${pad!.offsetHeight}px`
  document.body.style.paddingBottom = height
  document.documentElement.style.setProperty('--rn-keypad-h', height)
  document.documentElement.classList.add('rnKeying')
}

/** Opens the keypad for this box. */
function show(box: HTMLInputElement): void {
  pad ??= makePad()
  if (pad.parentElement !== layerOf(box)) layerOf(box).append(pad)
  clearTimeout(hideTimer)
  hideTimer = undefined
  currentBox = box
  startsNumber = true
  committedValue = buf = box.value
  pad.classList.add('on')
  makeRoom()
  setTimeout(() => {
    if (currentBox === box) rnKeepInView(box)
  }, 40)
}

/** Closes the keypad. `later`: it stays for the time of `HIDE_HOLD`. */
function hide(later = false): void {
  clearTimeout(hideTimer)
  hideTimer = undefined
  currentBox = null
  if (later) {
    hideTimer = window.setTimeout(hide, HIDE_HOLD)
    return
  }
  pad?.classList.remove('on')
  document.body.style.paddingBottom = ''
  document.documentElement.style.removeProperty('--rn-keypad-h')
  document.documentElement.classList.remove('rnKeying')
}

/** Fires `change`, because the browser doesn't do so for a value that a script has set. */
function commit(): void {
  const box = currentBox
  if (!box || box.value === committedValue) return
  committedValue = box.value
  box.dispatchEvent(new Event('change', { bubbles: true }))
  // On `change`, the page may have put another number into the box. The next key continues with the number that shows.
  if (currentBox === box) committedValue = buf = box.value
}

/** Sends a key to the page. Answers false if the page has handled the key itself. */
const keydown = (key: string): boolean =>
  !!currentBox?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))

/** The next box that has the keypad, on the page or in the same dialog. */
function nextOf(box: HTMLInputElement): HTMLInputElement | undefined {
  const boxes = [...document.querySelectorAll<HTMLInputElement>('[data-rn-keypad]:enabled')].filter(
    other =>
      other.tabIndex >= 0 &&
      other.getClientRects().length &&
      !other.closest('[inert]') &&
      layerOf(other) === layerOf(box),
  )
  return boxes.find(other => box.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING)
}

function press(key: string): void {
  const box = currentBox
  if (!box) return
  if (key === 'Enter') {
    commit()
    keydown('Enter')
  } else if (key === 'Tab') {
    const next = nextOf(box)
    commit()
    if (!next || !keydown('Tab')) return
    next.focus()
    next.select()
  } else if (key === 'Done') {
    commit()
    hide()
    box.blur()
  } else {
    type(box, key)
  }
}

function type(box: HTMLInputElement, key: string): void {
  if (box.readOnly || (key === SIGN && box.min && Number(box.min) >= 0)) return
  const selected = !!box.value && box.selectionStart === 0 && box.selectionEnd === box.value.length
  const startsAnew = startsNumber || (selected && key !== SIGN)
  buf = typeKey(key, buf, startsAnew)
  startsNumber = false
  const isChanged = box.value !== buf
  if (isChanged) box.value = buf
  // Puts the caret at the end. Otherwise the value would stay selected, and the next key would replace it.
  else box.setSelectionRange(buf.length, buf.length)
  // As on a keyboard, a figure counts as typed also if it is the one that stood there.
  if (isChanged || (startsAnew && buf)) box.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Ignores the next click. The finger that pressed Done is now over what was under the keypad, and may tap that, too. */
function eatNextClick(): void {
  const eat = (event: Event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    noteButtonSwap()
  }
  addEventListener('click', eat, { capture: true, once: true })
  // The click comes only when the finger is lifted, however long it has stayed on Done.
  const stop = () => setTimeout(() => removeEventListener('click', eat, true), 600)
  for (const type of ['pointerup', 'pointercancel']) addEventListener(type, stop, { capture: true, once: true })
}

export function setUpKeypad(): void {
  document.addEventListener('focusin', ({ target }) => {
    if (isClaimed(target)) return show(target)
    if (currentBox) hide(true)
    const isReachedByKey =
      target instanceof HTMLInputElement && target.closest('tbody') && performance.now() - navKeyAt < 400
    if (isReachedByKey)
      setTimeout(() => {
        if (document.activeElement === target) rnKeepInView(target)
      })
  })
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (!currentBox || target !== currentBox) return
    commit()
    if (!isClaimed(relatedTarget)) hide(true)
  })
  document.addEventListener(
    'keydown',
    ({ key }) => {
      if (/^(Enter|Tab|Arrow.*)$/.test(key)) navKeyAt = performance.now()
    },
    true,
  )
  // Takes over what was typed on a hardware keyboard, because that doesn't go through the keypad. The browser itself fires `change` for it.
  document.addEventListener(
    'input',
    event => {
      if (!event.isTrusted || event.target !== currentBox || !currentBox) return
      buf = currentBox.value
      startsNumber = false
    },
    true,
  )
  document.addEventListener(
    'change',
    event => {
      if (event.isTrusted && event.target === currentBox && currentBox) committedValue = currentBox.value
    },
    true,
  )
  // Listens on the window, so that whatever the page itself does with a click is done before.
  addEventListener('click', ({ target }) => {
    if (hideTimer) hide()
    // The tap has only put a caret into the number. People who tap one want to replace it, so it is selected.
    if (isClaimed(target) && target === document.activeElement && target.value) target.select()
  })

  const focus = HTMLElement.prototype.focus // oxlint-disable-line typescript/unbound-method
  // By itself, the browser would scroll a focused box to the middle of the window, and of every list that it is in.
  HTMLElement.prototype.focus = function (this: HTMLElement, options?: FocusOptions) {
    if (!isClaimed(this) || options?.preventScroll === false) return focus.call(this, options)
    focus.call(this, { ...options, preventScroll: true })
    setTimeout(() => {
      if (pad && document.activeElement === this) rnKeepInView(this)
    })
  }
}

export const rnKeypad = {
  /**
   * Gives the keypad to the number boxes in an element, and answers how many there are; 0 if the keypad is turned off. Call it again after every
   * redraw.
   */
  claim,
  hide,
  wanted: rnKeypadWanted,
  /** Turns the keypad on or off on this device. Boxes that have the keypad already keep it until they are drawn again. */
  set on(wanted: boolean) {
    device.write(RN_KEYPAD_KEY, wanted ? 'on' : 'off')
  },
}
