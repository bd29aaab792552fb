// Commas, signs and arrow keys in number boxes. Browsers drop commas silently, and 12,50 would be 1250. Here a comma is a decimal point wherever it can
// be one.
import { isNumberBox } from './keypad.ts'

/** Leaves out blanks and the signs for money and percent. The Arabic decimal sign becomes a point, and a long minus sign a short one. */
const figureOf = (text: string): string =>
  text
    .trim()
    .replaceAll('٫', '.')
    .replaceAll('−', '-')
    .replace(/[\p{Zs}\p{Sc}%٬]/gu, '')

/**
 * Whether a box takes any text. Number boxes do in Firefox and Safari, and then say that they are blank, so a save would delete the figure on file. Chrome
 * and Edge leave out by themselves what a number box can't hold. A box with our keypad is a text box.
 */
const takesAnyText = (box: HTMLInputElement): boolean => box.type !== 'number' || !/Chrome\//.test(navigator.userAgent)

/** Turns a decimal comma into a point. The comma of 1,250 separates thousands, as in all figures shown here, and is dropped. */
const withPoint = (text: string): string => {
  const figure = text.replace(/(?<=[1-9][\d,]*),(?=\d{3}(?!\d))/g, '')
  return figure.includes(',') ? figure.replaceAll('.', '').replace(',', '.') : figure
}

/** Whether a box would be blank with this text in it. A sum may be typed all the same: without its sign, 12+3 would be 123. */
const wouldBlank = (box: HTMLInputElement, text: string): boolean =>
  takesAnyText(box) && !/[+*/]/.test(text) && !/^-?\p{Nd}*\.?\p{Nd}*(e-?\d+)?$/iu.test(withPoint(text))

/** Whether a box holds something that isn't read as a figure. For a text box, browsers don't say that. */
const isUnread = (box: HTMLInputElement): boolean => box.validity.badInput || Number.isNaN(Number(box.value))

/** Whether the text that a box is about to take comes from `typeCommand`. Safari announces such a text, too, like one that somebody types. */
let isOurs = false

/** Types or deletes as a person would, so that the page gets the same events. */
function typeCommand(command: 'insertText' | 'delete', text?: string): void {
  isOurs = true
  document.execCommand(command, false, text)
  isOurs = false
}

/**
 * Types a figure with a point. If the box doesn't read it, the figure is typed as it was given, because in some languages boxes read a comma. If the box
 * doesn't read that either, such as a second point, nothing is typed. Answers whether a comma has become a point.
 */
function typeFigure(box: HTMLInputElement, text: string): boolean {
  for (const figure of [withPoint(text), text]) {
    // The 0 is typed only to find out whether the box reads a point, which needs a digit behind it.
    typeCommand('insertText', `${figure}0`)
    const isRead = !isUnread(box)
    typeCommand('delete')
    if (isRead) return figure !== text
    for (const _ of figure) typeCommand('delete')
  }
  return false
}

/** The box in which somebody has just tried to type a figure below 0, though it takes only 0 or more. */
let refusedBox: HTMLInputElement | null = null

/** Refuses a figure below 0, and says why. Its digits are refused, too: without the minus sign they would be another figure. */
function refuse(box: HTMLInputElement): void {
  refusedBox = box
  box.setCustomValidity('A figure here is 0 or more.')
  box.reportValidity()
}

function endRefusal(): void {
  refusedBox?.setCustomValidity('')
  refusedBox = null
}

export function setUpCommas(): void {
  // A box that has refused a minus sign takes digits again after a press, after a key such as Backspace, or once it has lost the focus.
  for (const act of ['focusout', 'pointerdown']) document.addEventListener(act, endRefusal, true)
  document.addEventListener(
    'keydown',
    event => {
      if (event.key.length > 1) endRefusal()
      // The browser would change the figure: 45.00 to 44.99. People press these keys to get to the next box.
      if (/^Arrow(Up|Down)$/.test(event.key) && isNumberBox(event.target)) event.preventDefault()
    },
    true,
  )
  /** The box in which a comma has just become a point. If three digits follow, it separated thousands after all. */
  let boxWithPoint: HTMLInputElement | null = null
  document.addEventListener(
    'beforeinput',
    event => {
      const { target, data } = event
      if (!isNumberBox(target) || !data || isOurs) return
      // Chrome and Edge would leave out a multiplication sign or a slash, and 3*12 would be 312. They keep a plus sign, and then the box can't be read.
      const figure = takesAnyText(target) ? figureOf(data) : figureOf(data).replace(/[*/]/g, '+')
      // No letters: 12e5 would be more than a million, and 12e an empty box.
      if (!figure || /^[a-z]$/i.test(figure) || wouldBlank(target, figure)) return event.preventDefault()
      // No minus sign in a box that takes only 0 or more. Our keypad refuses it there, too.
      if (target === refusedBox || (target.min && Number(target.min) >= 0 && figure.startsWith('-'))) {
        event.preventDefault()
        return refuse(target)
      }
      if (/[.,]/.test(figure)) boxWithPoint = null
      const hasPoint = figure.includes(',') || (figure === '.' && takesAnyText(target))
      // What a keyboard on the screen is still composing can't be replaced.
      if ((figure === data && !hasPoint) || !event.cancelable) return
      event.preventDefault()
      event.stopPropagation()
      if (!hasPoint) typeCommand('insertText', figure)
      else if (typeFigure(target, figure)) boxWithPoint = target
    },
    true,
  )
  document.addEventListener(
    'input',
    ({ target }) => {
      if (!boxWithPoint || target !== boxWithPoint || !boxWithPoint.value.includes('.')) return
      const figure = withPoint(boxWithPoint.value.replace('.', ','))
      if (figure.includes('.')) return
      boxWithPoint.value = figure
      boxWithPoint = null
    },
    true,
  )
}
