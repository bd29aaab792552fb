// What is typed into number boxes. Browsers drop the comma without a word, and 12,50 would be 1250: here it is a decimal one, as long as it can be.

const isFigure = (target: unknown): target is HTMLInputElement =>
  target instanceof HTMLInputElement && (target.type === 'number' || target.dataset.rnKeypad !== undefined)

/** 1,250 is a thousand and more, as it is printed here. */
const withPoint = (text: string): string => {
  const figure = text.replace(/(?<=[1-9][\d,]*),(?=\d{3}(?!\d))/g, '')
  return figure.includes(',') ? figure.replaceAll('.', '').replace(',', '.') : figure
}

const edit = (command: 'insertText' | 'delete', text?: string) => document.execCommand(command, false, text)

/** Answers whether the box reads the point: in some languages it reads a comma by itself, and no point. */
function write(box: HTMLInputElement, text: string): boolean {
  const figure = withPoint(text)
  // Without a digit behind it a point is no figure yet.
  edit('insertText', `${figure}0`)
  const isRead = !box.validity.badInput
  edit('delete')
  if (isRead) return true
  for (const _ of figure) edit('delete')
  edit('insertText', text)
  return false
}

/** The box that was given a figure below 0 and takes none. */
let refused: HTMLInputElement | null = null

/** Without its sign it would be another figure: none of it lands, and the box says why. */
function refuse(box: HTMLInputElement): void {
  refused = box
  box.setCustomValidity('A figure here is 0 or more.')
  box.reportValidity()
}

function forget(): void {
  refused?.setCustomValidity('')
  refused = null
}

export function setUpCommas(): void {
  // Whoever does anything else begins anew.
  for (const act of ['focusout', 'pointerdown']) document.addEventListener(act, forget, true)
  document.addEventListener('keydown', ({ key }) => key.length > 1 && forget(), true)
  /** The box whose point was typed as a comma: three digits on, it was one of thousands. */
  let typed: HTMLInputElement | null = null
  document.addEventListener(
    'beforeinput',
    event => {
      const { target, data } = event
      if (!isFigure(target)) return
      // 12e5 would be more than a million, and 12e a blank box.
      if (/^[a-z]$/i.test(data ?? '')) return event.preventDefault()
      // The keypad has no sign there, either.
      if ((target === refused && data) || (target.min && Number(target.min) >= 0 && /^\s*-/.test(data ?? ''))) {
        event.preventDefault()
        return refuse(target)
      }
      if (!/[.,]/.test(data ?? '')) return
      typed = null
      // What a keyboard on the screen is still composing can't be replaced.
      if (!data!.includes(',') || !event.cancelable) return
      event.preventDefault()
      event.stopPropagation()
      if (write(target, data!)) typed = target
    },
    true,
  )
  document.addEventListener(
    'input',
    ({ target }) => {
      if (!typed || target !== typed || !typed.value.includes('.')) return
      const figure = withPoint(typed.value.replace('.', ','))
      if (figure.includes('.')) return
      typed.value = figure
      typed = null
    },
    true,
  )
}
