// What each key of the number keypad makes of the text in a box.

export const ERASE = '⌫'
export const SIGN = '±'

/** `replaces`: the key starts a new number instead of editing the old one. */
export function typeKey(key: string, text: string, replaces: boolean): string {
  if (key === SIGN) return replaces ? '-' : text.startsWith('-') ? text.slice(1) : `-${text}`
  if (key === ERASE) return replaces ? '' : text.slice(0, -1)
  if (key === '.') return replaces ? '0.' : text.includes('.') ? text : `${text}.`
  return replaces ? key : text + key
}
