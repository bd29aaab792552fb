// A search box selects its text when it takes the focus. On touch screens, `focus()` does nothing for a box that would open the keyboard, unless
// somebody has just tapped that box. After Back, boxes keep what stood in them. Tick boxes change only when somebody presses them.
import { isApple } from './heads.ts'

const isSearch = (box: EventTarget | null): box is HTMLInputElement =>
  box instanceof HTMLInputElement &&
  (box.type === 'search' || box.matches('.search') || /^\s*(search|filter|find)\b/i.test(box.placeholder))

/** Selects the text of a box that takes the focus, so that typing replaces it. */
export function selectText(box: HTMLInputElement): void {
  box.select()
  if (!box.matches(':active')) return
  // When the mouse button is released, the browser would put the caret into the text, and undo the selection.
  document.addEventListener(
    'mouseup',
    event => {
      if (event.target === box) event.preventDefault()
    },
    { capture: true, once: true },
  )
}

export function setUpSearchBoxes(): void {
  document.addEventListener('focusin', ({ target: box }) => {
    if (isSearch(box) && box.value) selectText(box)
  })
}

/**
 * Keeps what stands in the boxes when somebody leaves the page and comes back by Back. Safari shows the page again as it was left, but then empties
 * every box that has `autocomplete="off"`, or is in such a form. So they go without this attribute while the page is away. Not in other browsers: these
 * would store the boxes' values, and fill them into the wrong boxes if the page has to be loaded again.
 */
export function setUpReturn(): void {
  if (!isApple()) return
  let changed: Element[] = []
  addEventListener('pagehide', ({ persisted }) => {
    if (!persisted) return
    changed = [...document.querySelectorAll('[autocomplete=off]')]
    for (const box of changed) box.removeAttribute('autocomplete')
  })
  addEventListener('pageshow', () => {
    for (const box of changed) box.setAttribute('autocomplete', 'off')
    changed = []
  })
}

/**
 * Undoes changes of tick boxes that nobody has made. When Firefox opens a tab again, it puts back the old ticks in spite of `autocomplete="off"`, and
 * reports them as if somebody had pressed there. But whoever presses a tick box also clicks it.
 */
export function setUpTicks(): void {
  let clicked: EventTarget | null = null
  addEventListener('click', ({ target }) => void (clicked = target), true)
  addEventListener(
    'input',
    event => {
      const { target: box } = event
      if (!(box instanceof HTMLInputElement) || box.type !== 'checkbox' || box === clicked) return
      box.checked = !box.checked
      event.stopImmediatePropagation()
    },
    true,
  )
}

/**
 * Corrects a year that was typed with two digits: browsers take 11/14/25 for a day in the year 25. That happens when somebody leaves the box or presses
 * Enter in it, before the page acts on the date.
 */
export function setUpYears(): void {
  const correct = ({ target: box }: Event) => {
    if (!(box instanceof HTMLInputElement) || box.type !== 'date' || !box.value.startsWith('00')) return
    box.value = box.value.replace('00', '20')
    for (const type of ['input', 'change']) box.dispatchEvent(new Event(type, { bubbles: true }))
  }
  addEventListener('blur', correct, true)
  addEventListener('keydown', event => event.key === 'Enter' && correct(event), true)
}

/** The boxes for which a touch screen opens its keyboard. */
const typingBoxes =
  'textarea, input:is([type=text], [type=search], [type=email], [type=tel], [type=url], [type=password], :not([type]))'

/** On touch screens, keeps scripts from moving the focus into a box that nobody has tapped. */
export function setUpFocusGuard(): void {
  if (!matchMedia('(pointer: coarse)').matches) return
  /** What somebody has last tapped, and when. */
  let touched: { target: Element; at: number } | null = null
  for (const type of ['pointerdown', 'click']) {
    document.addEventListener(
      type,
      event => {
        touched = { target: event.target as Element, at: performance.now() }
      },
      true,
    )
  }
  const wasTouched = (box: Element) =>
    !!touched &&
    performance.now() - touched.at < 1000 &&
    (touched.target === box || !!touched.target.closest('label')?.contains(box))
  const focus = HTMLElement.prototype.focus // oxlint-disable-line typescript/unbound-method
  HTMLElement.prototype.focus = function (this: HTMLElement, options?: FocusOptions) {
    const opensKeyboard =
      this.matches(typingBoxes) &&
      !this.hasAttribute('data-rn-keypad') &&
      !this.hasAttribute('readonly') &&
      this !== document.activeElement
    if (!opensKeyboard || wasTouched(this)) focus.call(this, options)
  }
}
