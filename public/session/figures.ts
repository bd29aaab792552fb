// Days, money and a lost signal as the shared dialogs write them.

export const noSignal = 'No signal. Try again when you are back in signal.'

/** A day without leading zeros: 3/6/2026. */
export function usDay(date: string): string {
  const [year, month, day] = date.split('-').map(Number)
  return `${month}/${day}/${year}`
}

/** To the cent, half a cent up. Shifting the point in the text keeps 1.005 from becoming 1.00. */
export const toCents = (amount: number): number => Number(`${Math.round(Number(`${amount}e2`))}e-2`)
