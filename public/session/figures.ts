// Days, money, quantities and a lost signal as dialogs and pages write them.

export const noSignal = 'No signal. Try again when you are back in signal.'

/** A day without leading zeros: 3/6/2026. */
export function usDay(date: string): string {
  const [year, month, day] = date.split('-').map(Number)
  return `${month}/${day}/${year}`
}

/** To the cent, half a cent up. Shifting the point in the text keeps 1.005 from becoming 1.00. */
export const toCents = (amount: number): number => Number(`${Math.round(Number(`${amount}e2`))}e-2`)

/** A quantity to the thousandth: 12, 0.5, 1.333; nothing where there is none. */
export const tidy = (qty: number | string | null | undefined): string =>
  (qty === null || qty === undefined || qty === '' ? '' : String(Number(Number(qty).toFixed(3))))
