/**
 * What two spellings of one customer number have in common: workbooks put a maker's mark before it, and settings often hold it padded
 * with zeros and followed by the number of a rooftop. Without a digit there is nothing to compare.
 */
export const custKey = (number: string | number | null | undefined): string =>
  String(number ?? '')
    .trim()
    .replace(/^(GM|FD|MO)-/i, '')
    .replace(/-\d+$/, '')
    .replace(/\D/g, '')
    .replace(/^0+/, '')
