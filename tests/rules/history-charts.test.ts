import { describe, expect, test } from 'vitest'
import { areaChart } from '../../public/history/charts/area.ts'
import { donut } from '../../public/history/charts/donut.ts'
import { monthsTable } from '../../public/history/charts/products/months.ts'
import { ranking } from '../../public/history/charts/ranking.ts'
import { niceMax, usdK } from '../../public/history/charts/scale.ts'
import { widthIn } from '../../public/history/charts/width.ts'

describe('the measures of a drawing', () => {
  test('an axis ends at the next round figure', () => {
    expect([0, 95, 100, 1001, 1234, 7000, 8100].map(niceMax)).toEqual([1, 100, 100, 1200, 1500, 8000, 10_000])
  })

  test('short money', () => {
    const amounts = [950, 1234, 9999, 12_345, 999_999, 1_234_567, 12_345_678, -1500, Number.NaN]
    expect(amounts.map(usdK).join(' ')).toBe('$950 $1.2k $10.0k $12k $1000k $1.2M $12M -$1.5k $0')
  })

  test('a drawing is as wide as its card leaves room', () => {
    const widths = (column: number, isOneToARow: boolean) =>
      (['full', 'wide', 'narrow'] as const).map(slot => widthIn(slot, column, isOneToARow))
    expect(widths(1196, false)).toEqual([1154, 675, 420])
    expect(widths(780, true)).toEqual([738, 738, 738])
    expect(widths(0, false)[0]).toBe(858)
  })
})

const flat = (each: number) => Array.from({ length: 12 }, () => each)

/** The texts that a drawing shows under the pointer. */
const readings = (markup: string) =>
  [...markup.matchAll(/data-tip="([^"]*)"/g)].map(([, tip]) =>
    tip!
      .replaceAll('&lt;', '<')
      .replaceAll('&gt;', '>')
      .replaceAll('&quot;', '"')
      .replace(/<[^>]*>/g, ' ')
      .replace(/\s+/g, ' ')
      .trim(),
  )

test('a month that isn’t whole is drawn apart and compared with nothing', () => {
  const year = { year: 2026, cur: flat(100), prev: flat(80), curN: 9, fairN: 8 }
  const tips = readings(areaChart(700, year).markup)
  expect(tips[7]).toBe('Aug 2026: $100 2025: $80 +25%')
  expect(tips[8]).toBe('Sep 2026: $100 2025: $80 a partial month, left out of the year to date')
  expect(tips[9]).toBe('Oct 2025: $80')
  const { markup } = areaChart(700, { ...year, prev: flat(0), fairN: 9 })
  expect(markup).not.toContain('stroke-dasharray')
  expect(readings(markup)).toHaveLength(9)
})

test('a ring holds what there is: a whole one for a single share, none for nothing', () => {
  const slice = (label: string, value: number) => ({ label, value, colour: '#123456' })
  const one = donut(300, [slice('A', 5), slice('B', 0), slice('C', -3)], '$5', 'sold').markup
  expect(one.match(/<li/g)).toHaveLength(1)
  expect([one.includes('<path'), readings(one)]).toEqual([false, ['A $5 · 100%']])
  const none = donut(300, [slice('A', 0)], '$0', 'sold').markup
  expect([none.includes('<li'), readings(none)]).toEqual([false, []])
  expect(readings(donut(300, [slice('A', 1), slice('B', 2)], '', '').markup)).toEqual(['A $1 · 33.3%', 'B $2 · 66.7%'])
})

test('names from the history are text in every drawing, and whole in its readings', () => {
  const label = '<img src=x onerror=alert(1)> & "Sons"'
  const item = { label, value: 5, colour: 'red', to: { dealer: label } }
  const drawn = donut(300, [item], '', '').markup + ranking(300, [{ ...item, text: label }]).markup
  expect(drawn).not.toContain('<img')
  // Escaped once for the page and once more for the attribute that carries it there.
  expect(drawn).toContain('&lt;b&gt;&amp;lt;img src=x')
  expect(drawn).toMatch(/>&lt;img src=x on\w*…</)
})

test('a month that is still running is compared with none', () => {
  const months = (...first: number[]) => [...first, ...Array.from({ length: 12 - first.length }, () => 0)]
  const years = [months(110, 20), months(100, 80), months()].map((of, ago) => ({ year: 2026 - ago, months: of }))
  const cells = monthsTable(years, 1).markup.match(/<tr>[\s\S]*?<\/tr>/g)!
  const change = (row: string) =>
    row
      .replace(/<[^>]+>/g, ' ')
      .trim()
      .split(/\s+/)
      .at(-1)
  expect([1, 2, 13].map(row => change(cells[row]!))).toEqual(['+10%', '—', '+10%'])
})
