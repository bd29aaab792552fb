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

export function setUpCommas(): void {
  /** The box whose point was typed as a comma: three digits on, it was one of thousands. */
  let typed: HTMLInputElement | null = null
  document.addEventListener(
    'beforeinput',
    event => {
      const { target, data } = event
      if (!isFigure(target)) return
      // 12e5 would be more than a million, and 12e a blank box.
      if (/^[a-z]$/i.test(data ?? '')) return event.preventDefault()
      // What is 0 at least takes no sign. The keypad has none there, either.
      if (target.min && Number(target.min) >= 0 && /^\s*-/.test(data ?? '')) return event.preventDefault()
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
