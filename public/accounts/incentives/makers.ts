// Tells which car maker's program pays for a product's incentive.

/** The car maker that a product's OEM text stands for, such as Ford for "Motorcraft"; "Spiff" if there is no text. */
export function oemBrand(text: string | null | undefined): string {
  const brand = text?.trim() ?? ''
  if (/motorcraft/i.test(brand)) return 'Ford'
  return /delco/i.test(brand) ? 'GM' : brand || 'Spiff'
}
