// What holds for everything that is asked or shown over a page.

/** A key that is still down when a dialog opens answers nothing there: it was pressed for what stood before. */
export function setUpDialogs(): void {
  document.addEventListener(
    'keydown',
    event => {
      const on = event.target as Element
      const answers =
        event.key === 'Escape' ||
        (event.key === 'Enter' && !on.matches('textarea')) ||
        (event.key === ' ' && on.matches('button'))
      if (!event.repeat || !answers || !on.closest('.ask, .modal')) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
