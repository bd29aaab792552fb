// Color arithmetic, as WCAG 2 defines it.

type Rgb = [number, number, number]

export function rnHexToRgb(hex: string): Rgb {
  const bare = hex.replace('#', '')
  const n = parseInt(bare.length === 3 ? bare.replace(/./g, '$&$&') : bare, 16) || 0
  return [(n >> 16) & 255, (n >> 8) & 255, n & 255]
}

/** The relative luminance of a color, from 0 for black to 1 for white. */
export function rnRelLum(rgb: readonly number[]): number {
  const [r, g, b] = rgb.map(value => {
    const c = value / 255
    return c <= 0.03928 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4
  }) as Rgb
  return 0.2126 * r + 0.7152 * g + 0.0722 * b
}

const luminance = (hex: string) => rnRelLum(rnHexToRgb(hex))

/** The text color for a label on a fill of this color. */
export const rnInkOn = (hex: string): string => (luminance(hex) > 0.48 ? '#241d10' : '#ffffff')

/** Mixes a color with white for an `amount` above 0, and with black for one below. */
export function rnShade(hex: string, amount: number): string {
  const target = amount > 0 ? 255 : 0
  return (
    '#' +
    rnHexToRgb(hex)
      .map(v =>
        Math.round(v + (target - v) * Math.abs(amount))
          .toString(16)
          .padStart(2, '0'),
      )
      .join('')
  )
}

/** The contrast between two colors, from 1 for none to 21 for black and white. */
export function rnContrast(one: string, other: string): number {
  const [low, high] = [luminance(one), luminance(other)].sort((a, b) => a - b) as [number, number]
  return (high + 0.05) / (low + 0.05)
}

/** The color itself if it can be read on all of `against`, else its nearest shade that can. */
export function rnReadable(hex: string, against: string[], least = 4.5): string {
  const isReadable = (colour: string) => against.every(other => rnContrast(colour, other) >= least)
  const steps = Array.from({ length: 21 }, (_, i) => i / 20)
  /** Whether all of `against` are dark, so that the color has to become lighter to be read. */
  const isDark = against.every(other => luminance(other) < 0.18)
  return steps.map(step => rnShade(hex, isDark ? step : -step)).find(isReadable) ?? (isDark ? '#ffffff' : '#000000')
}
