/**
 * A text for one cell of a spreadsheet that it is pasted into: on one line, and no formula. A name like `=IMPORTDATA(…)` could send off what
 * stands beside it, such as account numbers. Figures keep their sign.
 */
export function asCell(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  return /^-?[\d.]+$/.test(line) ? line : line.replace(/^[="+@ -]+/, '')
}
