// Tells which car maker's program pays for a product's incentive.

/** The maker that a product's OEM text stands for; "Spiff" without one. */
export function oemBrand(text: string | null | undefined): string {
  const brand = text?.trim() ?? ''
  if (/motorcraft/i.test(brand)) return 'Ford'
  return /delco/i.test(brand) ? 'GM' : brand || 'Spiff'
}
