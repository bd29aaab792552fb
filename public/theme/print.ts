// Every Print button of every page comes through here: the Android app around these pages prints through a bridge of its own.

/** The name of the print job: the page's title without special signs. */
export const printJobName = (title: string): string =>
  title
    .replace(/[^A-Za-z0-9_ -]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim() || 'Fieldhand'

export function setUpPrint(): void {
  const browserPrint = window.print?.bind(window)
  window.print = () => {
    try {
      window.rnPrintPrep?.()
    } catch {
      // If preparing the page fails, it is printed all the same.
    }
    try {
      // The bridge is looked up at every print, because the Android app may add it after the page has started.
      if (window.RNPrintBridge?.print) return window.RNPrintBridge.print(printJobName(document.title))
      console.info('Printing by the browser.')
    } catch (error) {
      console.warn('The print bridge failed; printing by the browser.', error)
    }
    browserPrint?.()
  }
}

/** The events after which the page may be taken for printed. */
const ends = ['afterprint', 'pointerdown', 'keydown']

/**
 * Calls `act` once the page has been printed. The Android app never reports that: there the next tap or key tells, if it comes at least a second
 * later.
 */
export function afterPrint(act: () => void): void {
  const since = Date.now()
  const end = ({ type }: Event) => {
    if (type !== 'afterprint' && Date.now() - since < 1000) return
    for (const one of ends) removeEventListener(one, end, true)
    act()
  }
  for (const one of ends) addEventListener(one, end, true)
}
