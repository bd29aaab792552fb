/*
 * Checks the parts of the theme that can be reckoned without a page: how a question is split into
 * title, body and buttons, how the cells of a column sort, which animations a setting allows, and
 * what a print job is called. For sorting, `cellValue` reads each cell, `isNumeric` judges the
 * column, and `sorted` uses both.
 */
import { describe, expect, test } from 'vitest'
import { allowedAnimations } from '../../public/theme/motion.ts'
import { cellValue, isNumeric, sorted } from '../../public/theme/order.ts'
import { printJobName } from '../../public/theme/print.ts'
import { readQuestion } from '../../public/theme/question.ts'

describe('a question', () => {
  // The button takes its word from the first verb if that is a known one, else `Yes` for a
  // question and `Continue` for a statement. The verb has to match as a whole: `Deleted` is not
  // `Delete`. `Constructor` must not find what plain objects inherit.
  test.each([
    ['Post this count?\n\n12 lines, 3 short.', 'Post', false],
    ['Discard this load ticket? Nothing has moved, so nothing is lost.', 'Discard', true],
    ['Ask the warehouse to discard this load?', 'Yes', false],
    ['This count has documents held with it. Discarding the count discards them too.', 'Continue', false],
    ['Deleted rows stay deleted. Go on? ', 'Yes', false],
    ['2 loads wait.', 'Continue', false],
    ['Mark it pulled?', 'Mark pulled', false],
    ['Constructor parts for this store?', 'Yes', false],
  ])('%s', (message, ok, danger) => expect(readQuestion(message)).toMatchObject({ ok, danger, cancel: 'Cancel' }))

  test('is cut at blank lines', () => {
    // Lines of spaces and Windows line ends count as blank, too. The title is trimmed, while the
    // body keeps its indents and single line breaks.
    expect(readQuestion('\n\n Void it? \r\n \r\n  One.\n  Still one.\n\n\n\nTwo.')).toMatchObject({
      title: 'Void it?',
      body: ['  One.\n  Still one.', 'Two.'],
    })
    expect(readQuestion(undefined)).toMatchObject({ title: 'Are you sure?', body: [], ok: 'Yes' })
  })

  test('reads as the caller says', () => {
    const words = { ok: 'Leave without saving', cancel: 'Keep working' }
    expect(readQuestion('Leave this part?', { ...words, danger: true })).toMatchObject({ ...words, danger: true })
    // A button that writes something (`isCostly`) never has the focus by itself.
    expect(['Post this count?', 'Go on?'].map(question => readQuestion(question).isCostly)).toEqual([true, false])
    // The caller overrules the danger alone; the button is still read from the question.
    expect(readQuestion('Delete it?', { danger: false })).toMatchObject({ ok: 'Delete', danger: false })
  })
})

describe('the cells of a column', () => {
  // Dates become numbers that sort by time: 9/30 is 9 × 100 + 30, and with a year 1/5/2025 is
  // 20250105. A year of two digits is put in the 2000s, and the time of day is dropped.
  test.each([
    ['($12.50)', -12.5],
    ['-$1,250.00', -1250],
    ['+45 %', 45],
    ['1.2k', 1200],
    ['3M', 3e6],
    ['12 pk', 12],
    ['× 4', 4],
    ['9/30', 930],
    ['1/5/2025', 20250105],
    ['1/5/26 8:00', 20260105],
  ])('%s is a number', (text, number) => expect(cellValue(text)).toEqual({ kind: 'number', number }))

  test.each(['886-B', '10/12345', '12 pack', '2026-03-02', 'Alder'])('%s is text', text =>
    expect(cellValue(text).kind).toBe('text'),
  )

  const order = (cells: string[], direction: number) =>
    sorted(cells, cellValue, isNumeric(cells.map(cellValue)), direction).join(' ')
  // The kind that prevails in the column comes first, in either direction: numbers in the first
  // two cases, text in the third. Turning the direction reverses the order within a kind only.
  // Text ignores case and compares its digits as numbers, so `bay 9` precedes `Bay 10`.
  test('sort by kind, then by value; what is empty stays last', () => {
    expect(order(['–', 'b', '7', '', '10', 'a', '8'], 1)).toBe('7 8 10 a b – ')
    expect(order(['–', 'b', '7', '', '10', 'a', '8'], -1)).toBe('10 8 7 b a – ')
    expect(order(['Bay 10', '3', 'bay 9', 'Alder', '—'], 1)).toBe('Alder bay 9 Bay 10 3 —')
  })
  // Sorting upwards and then reversing the list would turn the three equal cells round.
  test('keep their order where they are equal', () => expect(order(['1.0', '2', '1', '$1'], -1)).toBe('2 1.0 1 $1'))
})

test('motion reads its setting', () => {
  const named = (stored: string | null) =>
    Object.entries(allowedAnimations(stored) ?? {})
      .filter(([, on]) => on)
      .map(([piece]) => piece)
      .join()
  expect([null, '', 'on', 'views,dialogs', 'pages, views', 'off', 'tripped'].map(named)).toEqual([
    'pages,views,dialogs',
    'pages,views,dialogs',
    'pages,views,dialogs',
    'views,dialogs',
    'pages',
    '',
    '',
  ])
})

test('a print job is named after the page', () =>
  expect(['Invoices — Fieldhand', 'Alder Ford: shelf_2 (12-B)', '—', ''].map(printJobName)).toEqual([
    'Invoices Fieldhand',
    'Alder Ford shelf_2 12-B',
    'Fieldhand',
    'Fieldhand',
  ]))
