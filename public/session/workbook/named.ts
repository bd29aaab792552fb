// Numbers that name something, such as an account or a place. Nobody calculates with them, and their leading zeros are part of them.

const inOneSpelling = (written: string | null | undefined) => (written ?? '').replace(/[\s-]/g, '').toUpperCase()

/** Whether `written` is what a spreadsheet has left of `known`: the same number without its leading zeros. */
export function lostZeros(written: string | null | undefined, known: string | null | undefined): boolean {
  const [short, whole] = [inOneSpelling(written), inOneSpelling(known)]
  return !!short && short.length < whole.length && whole.replace(/^0+/, '') === short.replace(/^0+/, '')
}

/** Whether this can be the number of an account that money is paid to: digits, however they are grouped. */
export const isPayoutAccount = (written: string): boolean =>
  /^\d+$/.test(inOneSpelling(written)) && /[1-9]/.test(written)

/** A ZIP code with its leading zero, which spreadsheets drop: 02134 for 2134. */
export const wholeZip = (written: string): string => written.replace(/^\d{4}$/, '0$&')

/** Whether a row with this name adds up other rows. */
export const isTotal = (written: string): boolean => /^(grand |sub-?)?(total|average|avg|sum)s?\b\D*$/i.test(written)

/** Whether somebody has put a remark where a number belongs: "closed", "n/a". */
export const isRemark = (written: string): boolean => /^\D*\p{L}{3}\D*$|^n\/?a$/iu.test(written.trim())
