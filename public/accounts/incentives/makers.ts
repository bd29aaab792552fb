// Whose programme a product's incentive comes from.

/** The maker that a product's OEM text stands for. */
export function oemBrand(text: string | null | undefined): string {
  const brand = text?.trim() ?? ''
  if (/motorcraft/i.test(brand)) return 'Ford'
  return /delco/i.test(brand) ? 'GM' : brand || 'Spiff'
}
