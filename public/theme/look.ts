// The look that a person has chosen on this device: a preset, with colors of their own over it.
import { rnHexToRgb, rnInkOn, rnReadable, rnRelLum, rnShade } from './colours.ts'
import { device, parsed } from './storage.ts'

/** What a person has chosen: a preset, and colors of their own. `gold` is for marks, `ink` for text, `panel` for cards. */
export interface Theme {
  preset?: string
  accent?: string
  gold?: string
  bg?: string
  panel?: string
  ink?: string
}

/** The stylesheet's own colors. They count where a look sets no others. */
const baseColours = {
  '--bg': '#0f1620',
  '--panel': '#16212e',
  '--panel2': '#1d2c3d',
  '--line': '#2a3c52',
  '--ink': '#e8eef5',
  '--muted': '#9fb2c8',
  '--accent': '#2f80ed',
  '--gold': '#e0a82e',
}
type Variable = keyof typeof baseColours

export const RN_DEFAULT_PRESET = 'default'
export const RN_PRESETS: Record<string, { label: string; vars: Partial<Record<Variable, string>> }> = {
  default: { label: 'Default (dark)', vars: { '--panel': '#16212e' } },
  midnight: {
    label: 'Midnight',
    vars: {
      '--bg': '#0a0f18',
      '--panel': '#111a28',
      '--panel2': '#18263a',
      '--line': '#243449',
      '--ink': '#e9eef6',
      '--muted': '#93a6bd',
      '--accent': '#3b82f6',
    },
  },
  slate: {
    label: 'Slate',
    vars: {
      '--bg': '#1b2027',
      '--panel': '#232a34',
      '--panel2': '#2c3540',
      '--line': '#3a4552',
      '--ink': '#eef1f5',
      '--muted': '#a6b1be',
      '--accent': '#5b8def',
    },
  },
  graphite: {
    label: 'Graphite',
    vars: {
      '--bg': '#141414',
      '--panel': '#1e1e1e',
      '--panel2': '#282828',
      '--line': '#3a3a3a',
      '--ink': '#f0f0f0',
      '--muted': '#a8a8a8',
      '--accent': '#e0a82e',
      // The accent of this look is gold, so what is usually gold beside it is blue.
      '--gold': '#5b8def',
    },
  },
  light: {
    label: 'Light',
    vars: {
      '--bg': '#f4f6f9',
      '--panel': '#ffffff',
      '--panel2': '#eef2f7',
      '--line': '#d3dbe4',
      '--ink': '#1a2330',
      '--muted': '#5b6b7d',
      '--accent': '#2f80ed',
    },
  },
}

/** For each color that a person can choose, the CSS variable that it sets. */
const themeVariables = { accent: '--accent', gold: '--gold', bg: '--bg', panel: '--panel', ink: '--ink' } as const

const isLight = (hex: string) => rnRelLum(rnHexToRgb(hex)) > 0.5

/** The CSS variables that a look sets, with their values. Any other variable keeps its value from the stylesheet. */
export function rnLookOf(theme: Theme | null | undefined): Record<string, string> {
  const { preset, ...colours } = theme ?? {}
  const chosenPreset = preset && Object.hasOwn(RN_PRESETS, preset) ? preset : RN_DEFAULT_PRESET
  const vars: Record<string, string> = { ...RN_PRESETS[chosenPreset]!.vars }
  for (const [pick, variable] of Object.entries(themeVariables)) {
    const colour = colours[pick as keyof typeof themeVariables]
    if (colour) vars[variable] = colour
  }
  if (colours.panel) {
    const light = isLight(colours.panel)
    vars['--panel2'] = rnShade(colours.panel, light ? -0.06 : 0.08)
    vars['--line'] = rnShade(colours.panel, light ? -0.16 : 0.2)
  }
  const colourOf = (variable: Variable) => vars[variable] ?? baseColours[variable]
  const accentInk = rnInkOn(colourOf('--accent'))
  /** Whether the cards are light in this look. */
  const light = isLight(colourOf('--panel'))
  // What colored words may stand on: cards, buttons and the page itself. They have to be readable on all of these.
  const surfaces = [colourOf('--panel'), colourOf('--panel2'), colourOf('--bg')]
  return {
    ...vars,
    '--accent-ink': accentInk,
    '--pinput': light ? '#eef2f7' : '#0c141d',
    '--pinput-focus': light ? '#ffffff' : '#0a1520',
    '--go': rnReadable(colourOf('--accent'), [accentInk]),
    '--link': rnReadable(colourOf('--accent'), surfaces),
    '--mark': rnReadable(colourOf('--gold'), surfaces),
    '--bad': rnReadable(light ? '#b3342c' : '#ff8a80', surfaces),
    '--good': rnReadable(light ? '#1f7a4d' : '#5fd39a', surfaces),
    '--edge': rnReadable(colourOf('--line'), [colourOf('--panel'), light ? '#eef2f7' : '#0c141d'], 3),
    'color-scheme': light ? 'light' : 'dark',
  }
}

/** All variables that any look may set. They are removed before another look is applied. */
const everyVariable = [
  ...new Set(Object.keys(RN_PRESETS).flatMap(preset => Object.keys(rnLookOf({ preset, gold: '#000000' })))),
]

export function rnApplyTheme(theme: Theme | null | undefined, host: HTMLElement = document.documentElement): void {
  for (const variable of everyVariable) host.style.removeProperty(variable)
  for (const [variable, value] of Object.entries(rnLookOf(theme))) host.style.setProperty(variable, value)
}

export function rnReadTheme(): Theme {
  const theme = parsed<Theme>(device.read('rn.theme'))
  if (!theme || typeof theme !== 'object' || Array.isArray(theme)) return {}
  // Until version 1.3.3, Firefox could turn all colors black when it opened a tab again. Nobody has chosen that.
  const isBlack = Object.keys(themeVariables).every(pick => theme[pick as keyof typeof themeVariables] === '#000000')
  return isBlack ? { preset: theme.preset } : theme
}

/** Stores the look for the script in `parts/head.html`, which runs before this one and can't compute it. */
function storeLook(theme: Theme | null | undefined): void {
  const rules = Object.entries(rnLookOf(theme)).map(([variable, value]) => `${variable}: ${value}`)
  device.write('rn.look', rules.join('; '))
}

/** Shows the page in the look that is stored on this device. */
export function applyLook(): void {
  const theme = rnReadTheme()
  rnApplyTheme(theme)
  storeLook(theme)
}

/** Stores a look on this device, and shows the page in it. Throws if the device can't store it. The page then keeps the old look. */
export function rnSaveTheme(theme: Theme | null | undefined): void {
  localStorage.setItem('rn.theme', JSON.stringify(theme ?? {}))
  applyLook()
}

/** How every text begins that `rnThemeCode` makes. */
const codePrefix = 'RNT1.'

/** The look as a short text to pass to somebody else. */
export function rnThemeCode(theme: Theme = rnReadTheme()): string {
  const filled = Object.fromEntries(Object.entries(theme).filter(([, value]) => value))
  return codePrefix + btoa(String.fromCharCode(...new TextEncoder().encode(JSON.stringify(filled))))
}

/** The look from a text that `rnThemeCode` has made; null when there is none in it. Colors and presets that aren't recognized are left out. */
export function rnThemeFromCode(code: string | null | undefined): Theme | null {
  const text = (code ?? '').trim()
  if (!text.startsWith(codePrefix)) return null
  let decoded: unknown
  try {
    const bytes = Uint8Array.from(atob(text.slice(codePrefix.length)), sign => sign.charCodeAt(0))
    decoded = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  } catch {
    return null
  }
  if (typeof decoded !== 'object' || decoded === null || Array.isArray(decoded)) return null
  const fields = decoded as Record<string, unknown>
  const theme: Theme = {}
  if (typeof fields.preset === 'string' && Object.hasOwn(RN_PRESETS, fields.preset)) theme.preset = fields.preset
  for (const pick of Object.keys(themeVariables) as (keyof typeof themeVariables)[]) {
    const colour = fields[pick]
    if (typeof colour === 'string' && /^#[0-9a-f]{6}$/i.test(colour)) theme[pick] = colour
  }
  return Object.keys(theme).length ? theme : null
}
