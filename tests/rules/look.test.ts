/*
 * Checks how a theme choice turns into a set of CSS custom properties, and how that choice travels
 * as a text code. Fixed colours pin the derived shades, while the readability cases measure
 * contrast on whatever rnLookOf returns. The second group writes a code with rnThemeCode and reads
 * codes back with rnThemeFromCode, damaged ones included.
 */
import { describe, expect, test } from 'vitest'
import { rnContrast, rnInkOn, rnShade } from '../../public/theme/colours.ts'
import { RN_PRESETS, rnLookOf, rnThemeCode, rnThemeFromCode } from '../../public/theme/look.ts'

const code = (text: string) => 'RNT1.' + btoa(text)

describe('a look', () => {
  test('without a choice is the base', () => {
    const look = rnLookOf({})
    expect(look).toEqual(rnLookOf({ preset: 'default' }))
    expect(look).toEqual(rnLookOf({ preset: 'no such' }))
    expect([look['--panel'], look['--bg'], look['--accent-ink'], look['--pinput'], look['--pinput-focus']]).toEqual([
      '#16212e',
      undefined,
      '#ffffff',
      '#0c141d',
      '#0a1520',
    ])
  })

  test('follows a picked card colour', () => {
    const surfaces = (panel: string) =>
      ['--panel2', '--line', '--pinput', '--pinput-focus'].map(name => rnLookOf({ preset: 'slate', panel })[name])
    // The second card shade and the line move away from the picked colour: darker on white,
    // lighter on a dark panel.
    expect(surfaces('#ffffff')).toEqual(['#f0f0f0', '#d6d6d6', '#eef2f7', '#ffffff'])
    expect(surfaces('#16212e')).toEqual(['#29333f', '#454d58', '#0c141d', '#0a1520'])
  })

  test.each([
    ...Object.keys(RN_PRESETS).map(preset => ({ preset })),
    { accent: '#ffee00' },
    { preset: 'light', accent: '#fefefe' },
    { bg: '#ffffff', panel: '#777777', ink: '#000000' },
  ])('keeps words readable: %o', theme => {
    const look = rnLookOf(theme)
    const panel = look['--panel']!
    expect(rnContrast(look['--go']!, look['--accent-ink']!)).toBeGreaterThanOrEqual(4.5)
    // The theme that brings its own background is held only to the button pair above.
    if ('bg' in theme) return
    expect(look['--mark']).not.toBe(look['--link'])
    for (const name of ['--link', '--mark', '--bad', '--good']) {
      // A look may leave '--panel2' or '--bg' undefined, as the empty choice does with '--bg', so
      // a fixed colour is measured instead.
      for (const surface of [panel, look['--panel2'] ?? '#1d2c3d', look['--bg'] ?? '#0f1620'])
        expect(rnContrast(look[name]!, surface), name).toBeGreaterThanOrEqual(4.5)
    }
    expect(rnContrast(look['--muted'] ?? '#9fb2c8', panel)).toBeGreaterThanOrEqual(4.5)
  })

  test('inks and shades', () => {
    // For greys the switch from white to dark ink lies between #aaaaaa and #bbbbbb.
    expect(['#e0a82e', '#bbbbbb', '#aaaaaa', '#fff'].map(rnInkOn)).toEqual(['#ffffff', '#241d10', '#ffffff', '#241d10'])
    // A positive share moves towards white, a negative one towards black: half of 255 rounds to
    // 128, which is 80 in hex. Text that is no colour counts as black, so 0.2 gives 51, or 33 in
    // hex.
    expect([rnShade('#000', 0.5), rnShade('#ffffff', -0.5), rnShade('oops', 0.2)]).toEqual([
      '#808080',
      '#808080',
      '#333333',
    ])
  })
})

describe('a look code', () => {
  test('carries the filled fields and reads back as the same look', () => {
    const written = rnThemeCode({ preset: 'light', accent: '#8c2f2f', bg: '' })
    expect(atob(written.slice(5))).toBe('{"preset":"light","accent":"#8c2f2f"}')
    expect(rnThemeFromCode(`  ${written}\n`)).toEqual({ preset: 'light', accent: '#8c2f2f' })
  })
  // Unknown or malformed fields are dropped one by one, and null comes back once none is left. A
  // preset called "toString" must fail although every plain object inherits that name, and
  // three-digit colours are refused here.
  test.each([
    ['another prefix', code('{"accent":"#8c2f2f"}').replace('RNT1', 'rnt1'), null],
    ['no base64', 'RNT1.%%%', null],
    ['no JSON', code('accent'), null],
    ['no record', code('[1]'), null],
    ['nothing known', code('{"accent":"#abc","x":1,"preset":"toString"}'), null],
    ['one good colour', code('{"preset":"neon","accent":"#8C2F2F","bg":"#abc","ink":"red;}"}'), { accent: '#8C2F2F' }],
  ])('%s', (_, text, theme) => expect(rnThemeFromCode(text)).toEqual(theme))
})
