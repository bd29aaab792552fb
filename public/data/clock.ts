// What day it is here, whatever this device's own clock says: without signal it may have been wrong for a week.

/** How far the device's clock is ahead of the server's, in milliseconds. */
let ahead = 0

export function hearClock({ headers }: Response): void {
  const off = Date.now() - Date.parse(headers.get('date') ?? '')
  // An answer takes its time, too.
  if (!Number.isNaN(off)) ahead = Math.abs(off) > 300_000 ? off : 0
}

/** Now, by the server's clock where it was heard. */
export const rnTrueNow = (): number => Date.now() - ahead

/** Dates compare as text. */
export const rnIsToCome = (date: string): boolean => date > new Date(rnTrueNow()).toLocaleDateString('sv')
