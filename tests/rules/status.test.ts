/*
 * Checks the words for the age of data, the remarks of the status bar and the device read from a
 * browser's agent string. Times are handed in as numbers or dates, so the expected texts do not
 * depend on when the tests run. The remarks use the same age words for the oldest held work.
 */
import { describe, expect, test } from 'vitest'
import { deviceOf } from '../../public/install/device.ts'
import { heldRemark, offlineRemark, rnAgeWords } from '../../public/pwa/words.ts'

// Ages are rounded to the nearest unit: 89 minutes are still an hour and 90 are two, 23:29 is 23
// hours and 23:30 is a day. An age below zero, as from a clock that was set back, reads as `just
// now`.
test.each([
  [0, 'just now'],
  [1.4, 'just now'],
  [2, '2 minutes old'],
  [59, '59 minutes old'],
  [60, 'an hour old'],
  [89, 'an hour old'],
  [90, '2 hours old'],
  [23 * 60 + 29, '23 hours old'],
  [23 * 60 + 30, 'a day old'],
  [35 * 60, 'a day old'],
  [36 * 60, '2 days old'],
  [-5, 'just now'],
])('work of %d minutes is %s', (minutes, words) => {
  expect(rnAgeWords(minutes * 60_000)).toBe(words)
})

describe('the status bar', () => {
  test('names held work by what it is', () => {
    const now = Date.now()
    const known = { now, oldest: now - 3 * 3_600_000, isSignedOut: false }
    expect(heldRemark({ ...known, held: 2, failed: 0, asks: 0, docs: 0, unsigned: 0, open: 2 }, true)).toEqual({
      tone: 'warn',
      text: '2 visits are saved on this device and not sent — oldest 3 hours old. It sends by itself when the signal returns.',
    })
    expect(heldRemark({ ...known, held: 1, failed: 0, asks: 1, docs: 0, unsigned: 0, open: 0 }, false).text).toMatch(
      /^1 visit is saved .* The date of a call may be wrong — open Visits to correct it\.$/,
    )
    // A failure outranks a doubtful date: `asks` is 1 here as well, but only the failure is told.
    expect(heldRemark({ ...known, held: 2, failed: 1, asks: 1, docs: 1, unsigned: 1, open: 2 }, false)).toEqual({
      tone: 'bad',
      text: 'Visits and documents are saved on this device and not sent — oldest 3 hours old. 1 would not send — open Visits to look.',
    })
  })
  test('says how old a screen is', () => {
    expect(offlineRemark({ what: 'accounts', served: true, at: null }).text).toBe(
      'Offline — showing what was loaded earlier.',
    )
    const loaded = { what: 'accounts', served: true, at: new Date(2026, 2, 6, 9, 4).getTime() }
    // The day of loading is named only once it is over, so 23:00 on the 6th still shows the time
    // alone.
    const shown = (day: number) => offlineRemark(loaded, new Date(2026, 2, day, 23)).text
    expect(shown(6)).toMatch(/^Offline — showing what was loaded at 09:04( AM)?\.$/)
    expect(shown(7)).toMatch(/^Offline — showing what was loaded on Friday, 03\/06 at 09:04( AM)?\.$/)
    expect(offlineRemark({ what: 'accounts', served: false, at: null }).tone).toBe('bad')
  })
})

// An iPad can give the same agent as a Mac, so touch points decide between the two. An iPhone
// counts as `ipad`, too.
test.each([
  ['Mozilla/5.0 (Windows NT 10.0; Win64; x64) Edg/130.0', 10, 'win'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Safari/605.1.15', 5, 'ipad'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Safari/605.1.15', 0, 'mac'],
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 17_4 like Mac OS X)', 5, 'ipad'],
  ['Mozilla/5.0 (Linux; Android 14; SM-X210)', 5, 'android'],
  ['Mozilla/5.0 (X11; Linux x86_64)', 0, null],
])('%s with %d touch points', (agent, touchPoints, device) => {
  expect(deviceOf(agent, touchPoints)).toBe(device)
})
