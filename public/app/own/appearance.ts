// The look that somebody chooses for this device, and whether its pages are animated.
import {
  $,
  device,
  draw,
  html,
  RN_DEFAULT_PRESET,
  RN_PRESETS,
  rnApplyTheme,
  rnReadTheme,
  rnSaveTheme,
  rnThemeCode,
  rnThemeFromCode,
  type Markup,
  type Theme,
} from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { boxOf, tell } from '../../page/index.ts'

/** A color that people can choose: a field of the theme. */
type Colour = Exclude<keyof Theme, 'preset'>

/** The colors to choose. `base`: used if neither the person nor the theme has set one. `own`: the color's name on the button that resets it. */
const colourBoxes = [
  { field: 'accent', label: 'Accent', variable: '--accent', base: '#2f80ed', own: 'accent' },
  { field: 'gold', label: 'Highlight', variable: '--gold', base: '#e0a82e', own: 'highlight' },
  { field: 'bg', label: 'Background', variable: '--bg', base: '#0f1620', own: 'background' },
  { field: 'panel', label: 'Card', variable: '--panel', base: '#16212e', own: 'card colour' },
  { field: 'ink', label: 'Text', variable: '--ink', base: '#e8eef5', own: 'text colour' },
] as const

/** Fills the form with the look that this device has. */
function renderSkin(): void {
  const theme = rnReadTheme()
  // The name of the theme that is in use.
  const chosen = theme.preset && Object.hasOwn(RN_PRESETS, theme.preset) ? theme.preset : RN_DEFAULT_PRESET
  boxOf('skinPreset').value = chosen
  for (const { field, variable, base } of colourBoxes) {
    const box = boxOf(`skin-${field}`)
    box.value = theme[field] || RN_PRESETS[chosen]!.vars[variable] || base
    box.classList.toggle('own', !!theme[field])
  }
  rnApplyTheme(theme, $('skinPreview'))
  boxOf('skinCode').value = rnThemeCode(theme)
  tell('skinMsg', '')
  tell('shareMsg', '')
}

/** Saves the look on this device. If the device can't keep it, the person is told, nothing changes, and the answer is false. */
function saveLook(theme: Theme, messageId: string, message: string): boolean {
  try {
    rnSaveTheme(theme)
  } catch {
    tell(messageId, 'This device could not save the look.')
    return false
  }
  renderSkin()
  tell(messageId, message, 'ok')
  return true
}

/** Saves a change of the look, such as one color. The rest of the look stays. */
function skinPatch(change: Theme): void {
  // The whole look, without colors that were set back to the theme's own.
  const chosen = Object.entries({ ...rnReadTheme(), ...change }).filter(([, value]) => value)
  saveLook(Object.fromEntries(chosen), 'skinMsg', 'Saved.')
}

async function copyCode(): Promise<void> {
  try {
    await navigator.clipboard.writeText(boxOf('skinCode').value)
    tell('shareMsg', 'Copied.', 'ok')
  } catch {
    boxOf('skinCode').select()
    tell('shareMsg', 'Select the code and copy it.', 'ok')
  }
}

/** Takes over the look that somebody else has sent as a code. */
function useCode(): void {
  const theme = rnThemeFromCode(boxOf('skinPaste').value)
  if (!theme) return tell('shareMsg', 'That is not a Fieldhand look code.')
  if (saveLook(theme, 'shareMsg', 'Using the look you were sent.')) boxOf('skinPaste').value = ''
}

/** `rn.motion` is `on` or `off`, as the person has chosen, or `tripped` if the application has turned motion off by itself. */
function wireMotion(): void {
  const box = boxOf('motion')
  const setting = device.read('rn.motion')
  box.checked = setting !== 'off' && setting !== 'tripped'
  if (setting === 'tripped') {
    $('motionMsg').className = 'gold'
    $('motionMsg').textContent =
      'Fieldhand turned this off by itself: ' +
      'two pages in a row did not finish loading with it on. ' +
      'Tick it to try again, and tell Tobin which page it was.'
  }
  box.addEventListener('change', () => {
    device.write('rn.motion', box.checked ? 'on' : 'off')
    device.remove('rn.motion.boot')
    $('motionMsg').className = 'sub'
    $('motionMsg').textContent = box.checked ? 'On from the next page you open.' : 'Off from the next page you open.'
  })
}

/** The box for one color, with a button that brings back the theme's own. */
function colourBoxHtml({ field, label, own }: (typeof colourBoxes)[number]): Markup {
  const tip = `Back to the theme's own ${own}`
  return html`<div>
    <label class="f">${label} <input type="color" id="skin-${field}"></label>
    <button type="button" class="btn quiet" data-reset="${field}" title="${tip}" aria-label="${tip}">↺</button>
  </div>`
}

export const appearance: HomeCard = {
  view: 'settings',
  load: renderSkin,
  wire() {
    const presets = Object.entries(RN_PRESETS).map(([key, { label }]) => html`<option value="${key}">${label}</option>`)
    draw($('skinPreset'), html`${presets}`)
    draw($('skinColours'), html`${colourBoxes.map(colourBoxHtml)}`)
    $('skinPreset').addEventListener('change', () => skinPatch({ preset: boxOf('skinPreset').value }))
    for (const { field } of colourBoxes) {
      $(`skin-${field}`).addEventListener('input', () => skinPatch({ [field]: boxOf(`skin-${field}`).value }))
    }
    $('skinColours').addEventListener('click', event => {
      const field = (event.target as Element).closest<HTMLElement>('[data-reset]')?.dataset.reset as Colour | undefined
      if (field) skinPatch({ [field]: undefined })
    })
    $('skinReset').addEventListener('click', () => saveLook({}, 'skinMsg', 'Back to the default.'))
    $('skinCopy').addEventListener('click', () => void copyCode())
    $('skinUse').addEventListener('click', useCode)
    wireMotion()
  },
}
