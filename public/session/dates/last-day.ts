// The boxes for a first and a last day, in the forms for time off and for notices.

/**
 * Moves the last day along when the first one passes it. Each digit that is typed makes the first day another date, so the last day is worked out anew
 * from what it was before the typing.
 */
export function followFirstDay(first: HTMLInputElement, last: HTMLInputElement): void {
  let lastBefore = ''
  first.addEventListener('focus', () => {
    lastBefore = last.value
  })
  first.addEventListener('change', () => {
    last.value = lastBefore > first.value ? lastBefore : first.value
  })
}
