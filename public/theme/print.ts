// Every Print button of every page comes through here: the Android shell prints by a bridge of its own.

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
      // An unprepared print is better than none.
    }
    try {
      // The shell may add its bridge after the page has started.
      if (window.RNPrintBridge?.print) return window.RNPrintBridge.print(printJobName(document.title))
      console.info('Printing by the browser.')
    } catch (error) {
      console.warn('The print bridge failed; printing by the browser.', error)
    }
    browserPrint?.()
  }
}
