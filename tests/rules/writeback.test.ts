/*
 * Checks the engine that writes visits into a store's card workbook. A typical test builds a card
 * with cardParts, changes its XML through edited, packs it with zipped and hands it to writeCard
 * with a context of accounts and visits. What comes back is compared as messages, as counts and as
 * cells of the workbook opened again. Several tests feed a result back in, since a second run must
 * find its own rows and add nothing twice. Others call single functions of the engine, such as
 * shifted, colMap and plan.
 */
import { describe, expect, test } from 'vitest'
import { openWorkbook } from '../../public/session/index.ts'
import { shifted } from '../../public/writeback-engine/formulas.ts'
import { RN_WRITEBACK, type Context, type Reader, type Visit } from '../../public/writeback-engine/index.ts'
import { cardParts, zipped, type Packing, type Parts } from './writeback-card.ts'

const { apply, colMap, colLet, colNum, isoToSerial, plan, readGrid, readZip, entryText, serialToIso, writeCard } =
  RN_WRITEBACK

const reader: Reader = bytes => openWorkbook(new Blob([bytes]), { cellFormula: true, sheetStubs: true })

type Line = [part: string, counted: number | null, ordered?: number | null]

/**
 * The id is the date, so two visits of one day share an id as well. Unless a week is given, the
 * visit ends its week on that day.
 */
const visit = (date: string, lines: Line[] = [['5068', 5, 7]], week: string | null = date): Visit => ({
  id: date,
  account_id: 'main',
  visit_date: date,
  week_ending: week,
  lines: lines.map(([part_no, counted, ordered = null]) => ({ part_no, counted, ordered })),
})

/**
 * 412 is the card's 00412 without its zeros; by this the card finds Main Street Motors, whatever
 * the file is called. more comes last and replaces whole entries: it does not merge accts or noOf.
 */
const context = (visits: Visit[], more: Partial<Context> = {}): Context => ({
  accts: [
    { id: 'other', name: 'Alder Ford' },
    { id: 'main', name: 'Main Street Motors' },
  ],
  noOf: new Map([['main', '412']]),
  near: 6,
  visits,
  ...more,
})

const write = (parts: Parts, visits: Visit[], more?: Partial<Context>, packing?: Packing) =>
  writeCard(reader, zipped(parts, packing), 'Main Street Motors 2026.xlsx', context(visits, more))

const runsheet = 'xl/worksheets/sheet3.xml'
/**
 * The map is copied, and a part that is set again keeps its place in it, so the archive has the
 * same order. A replace that finds nothing goes unnoticed here: the test then runs on the plain
 * card.
 */
const edited = (parts: Parts, change: (sheet: string) => string, part = runsheet): Parts =>
  new Map(parts).set(part, change(String(parts.get(part))))

/** The values of these cells on the Runsheet tab, once the workbook is opened again. */
async function cells(bytes: Uint8Array<ArrayBuffer> | null, ...references: string[]) {
  const rows = (await reader(bytes!)).Sheets['Runsheet']!['!data']!
  return references.map(reference => {
    const [, letters, row] = /^([A-Z]+)(\d+)$/.exec(reference)!
    return rows[Number(row) - 1]?.[colNum(letters!) - 1]?.v
  })
}

describe('a call written into a card', () => {
  test.each<[string, Packing]>([
    ['as usual', {}],
    ['with what describes them behind them', { descriptors: true }],
    ['as they are, and a comment', { stored: true, comment: 'x'.repeat(65_000) }],
  ])('changes its own cells and nothing else; its parts were packed %s', async (_, packing) => {
    const source = zipped(cardParts(), packing)
    const { lines, bytes, ok } = await writeCard(reader, source, 'Any name.xlsx', context([visit('2026-10-09')]))
    expect([lines, ok]).toEqual([
      [
        'Main Street Motors: the card holds 4 visits; the app has 1 visits',
        'adding 1: 2026-10-09 -> row 16',
        '1 of 1 rows read back with their dates',
      ],
      true,
    ])
    expect(await cells(bytes, 'B16', 'D16', 'E16', 'F16', 'G16', 'G17')).toEqual([46304, 10, 9, 26, 5, 7])

    const [before, after] = [readZip(source), readZip(bytes!)]
    const changed = ['[Content_Types].xml', 'xl/workbook.xml', 'xl/_rels/workbook.xml.rels', runsheet]
    // The bytes are compared as they lie in the archive, still packed. Untouched parts have to be
    // copied over, and not unpacked and packed again, which might give other bytes for the same
    // content.
    const packed = ({ u8, entries }: typeof before) =>
      entries
        .filter(({ name }) => ![...changed, 'xl/calcChain.xml'].includes(name))
        .map(({ name, method, mtime, mdate, dataOff, csize }) => [
          name,
          method,
          mtime,
          mdate,
          Buffer.from(u8.subarray(dataOff, dataOff + csize)).toString('base64'),
        ])
    expect(packed(after)).toEqual(packed(before))
    // Flag 8 says that the sizes stand behind the content. What is written has them in its
    // headers, also where the source did not.
    expect(after.entries.map(({ flags }) => flags & 8)).not.toContain(8)

    const sheet = (await entryText(before, runsheet))!
    // Takes back what the call has changed: five cells of row 16 lose their values, and G17 gets
    // its formula again. What is left must be the old sheet, character for character. The $6 in
    // that formula goes in as it is, since a plain text as the pattern has no groups.
    const restored = (await entryText(after, runsheet))!
      .replace(/<c r="([BDEFG]16)" s="(\d)"><v>\d+<\/v><\/c>/g, '<c r="$1" s="$2"/>')
      .replace('<c r="G17" s="2"><v>7</v></c>', /<c r="G17".*?<\/c>/.exec(sheet)![0])
    expect(restored).toBe(sheet)
    // G17 holds a figure now, so the old list of formulas would name a cell without one. The list
    // is dropped, and with it whatever refers to it.
    for (const part of changed.slice(0, 3)) expect(await entryText(after, part)).not.toContain('calcChain')
    // Saved results of other formulas, such as the sum in G26, are out of date now; this has them
    // worked out on opening.
    expect(await entryText(after, 'xl/workbook.xml')).toContain('<calcPr fullCalcOnLoad="1" calcId="191029"/>')
  })

  test('is found there the next time, and gets what it lacked by then', async () => {
    const first = await write(cardParts(), [visit('2026-10-09', [['5068', 5]])])
    // Nothing was ordered, so 0 was filled, whatever the card's own formula would say.
    expect(await cells(first.bytes, 'G16', 'G17')).toEqual([5, 0])
    const again = (lines: Line[]) => writeCard(reader, first.bytes!, 'x.xlsx', context([visit('2026-10-09', lines)]))
    // The visit now says 6 and 1, but the card has a count for 5068 and keeps it. Only a part that
    // the row lacks is filled in, as 5070 is below, where a count of 0 is a count.
    expect(await again([['5068', 6, 1]])).toMatchObject({
      ok: true,
      bytes: null,
      lines: [expect.any(String), 'already on the card: 2026-10-09', 'nothing to add'],
    })
    const { lines, bytes, filled } = await again([
      ['5068', 6, 1],
      ['5070', 0, 4],
    ])
    expect(filled).toBe(1)
    expect(lines.slice(2)).toEqual([
      'filling in on visits already on the card: 2026-10-09 row 16 (5070)',
      '1 of 1 filled-in parts read back',
    ])
    expect(await cells(bytes, 'G16', 'H16', 'H17')).toEqual([5, 0, 4])
  })

  test('is not counted again beside another one of that day', async () => {
    const calls = [visit('2026-10-09', [['5068', 5, 7]]), visit('2026-10-09', [['5070', 2, 1]])]
    const both = await write(cardParts(), calls)
    expect(both.adds).toBe(2)
    expect(await writeCard(reader, both.bytes!, 'x.xlsx', context(calls))).toMatchObject({ ok: true, bytes: null })

    // Two calls of one day lack the same part. The first one's count is written, as if the second call had come later.
    const late = calls.map((call, i) => ({ ...call, lines: [{ part_no: '5099', counted: 3 + i, ordered: null }] }))
    const filled = await writeCard(reader, both.bytes!, 'x.xlsx', context(late))
    expect(filled).toMatchObject({ ok: true, filled: 1 })
    expect(await cells(filled.bytes, 'Z16', 'Z17', 'Z18')).toEqual([3, 0, undefined])
  })

  test('brings a part that had no column, under its heading and in sight', async () => {
    const lines: Line[] = [
      ['5099', 3],
      ['A&B', 2],
      ['7000', 0],
    ]
    const { lines: said, bytes } = await write(cardParts(), [visit('2026-10-09', lines)])
    expect(said).toContain("added to the card's Set Up Sheet: 5099 (row 31, column Z)")
    expect(said).toContain(
      'parts with no column on the card, NOT written (no empty part rows left on its Set Up Sheet): A&B, 7000',
    )
    expect(await cells(bytes, 'Z7', 'Z16')).toEqual([5099, 3])
    const archive = readZip(bytes!)
    // Columns 20 to 30 were hidden as one block. It is cut in three so that Z, column 26, can be
    // seen while its neighbours stay hidden.
    expect(await entryText(archive, runsheet)).toContain(
      '<col min="20" max="25" width="9.5" hidden="1" customWidth="1"/><col min="26" max="26" width="9.5" customWidth="1"/>' +
        '<col min="27" max="30" width="9.5" hidden="1" customWidth="1"/>',
    )
    expect(await entryText(archive, 'xl/worksheets/sheet1.xml')).toContain('<c r="B31" s="2"><v>5099</v></c>')
  })

  test('waits beside one that was written by hand some days before', async () => {
    // With near at 6, January 22 is six days after the 16th and January 29 six after the 23rd, so
    // both wait. January 30 is seven days after the 23rd and goes in.
    const dates = ['2026-01-22', '2026-01-29', '2026-01-30']
    const visits = dates.map(date => visit(date))
    const { held, adds, lines } = await write(cardParts(), visits)
    expect([held, adds, lines[1]]).toEqual([
      2,
      1,
      'HELD, not written -- within 6 days of a hand-written row: app 2026-01-22 beside card 1/16/26 w/e 2026-01-16; app 2026-01-29 beside card 1/23/26 w/e 2026-01-23',
    ])
    expect(await write(cardParts(), visits, { near: 0, dry: true })).toMatchObject({ held: 0, adds: 3, bytes: null })
  })

  test('takes the rows that wait, in the order of the dates, and no row that somebody has written on', async () => {
    const parts = edited(cardParts(), sheet =>
      sheet
        .replace('<c r="B18" s="1"/>', '<c r="B18" s="1" t="inlineStr"><is><t>closed</t></is></c>')
        .replace('<c r="H20" s="2"/>', '<c r="H20" s="2"><v>3</v></c>'),
    )
    // Four visits for three pairs, as rows 18 and 20 have something on them. The oldest goes
    // first, whatever the order given, so May 1 is the one left over.
    const visits = ['2026-05-01', '2026-04-03', '2026-03-06', '2026-02-06'].map(date => visit(date))
    const { lines } = await write(parts, visits)
    expect(lines.slice(1, 3)).toEqual([
      "NO ROOM for 1 -- the card's empty rows ran out",
      'adding 3: 2026-02-06 -> row 16, 2026-03-06 -> row 22, 2026-04-03 -> row 24',
    ])
  })
})

test('rows that a filter hides are left alone, and named', async () => {
  const filter =
    '<autoFilter ref="A7:Z25"><filterColumn colId="3"><filters><filter val="1"/></filters></filterColumn></autoFilter>'
  const hide = (sheet: string) => sheet.replace(/<row r="(8|9|16|17)"/g, '<row hidden="1" r="$1"')
  const calls = [visit('2026-01-02', [['5099', 3]]), visit('2026-10-09'), visit('2026-10-16')]
  const filtered = edited(cardParts(), sheet => hide(sheet).replace('</sheetData>', `</sheetData>${filter}`))
  const { lines, bytes, adds, filled } = await write(filtered, calls)
  // 2026-10-09 does not move on to the next free row: it is named for row 16, and 2026-10-16 goes
  // into row 18. The 5099 of January 2 stays off row 8 for the same reason.
  expect([adds, filled, lines[2]]).toEqual([
    1,
    0,
    'NOT written, on rows that a filter hides -- take the filter off first: 2026-10-09 (row 16), 2026-01-02 (row 8)',
  ])
  expect(await cells(bytes, 'Z8', 'G16', 'G18')).toEqual([undefined, undefined, 5])
  // Rows that somebody has hidden by hand, without a filter, take calls as before.
  expect(await write(edited(cardParts(), hide), calls)).toMatchObject({ adds: 2, filled: 1 })
})

test('a sheet that several programs have written on takes a call like any other', async () => {
  // The same card in other spellings: single quotes, attributes in another order, empty cells with
  // an end tag, formulas without results, true instead of 1. The order of the steps matters, as
  // the first one looks for the empty cells before a later one puts spaces into them.
  const mixed = edited(cardParts(), sheet =>
    sheet
      .replace(/<c r="(\w+)" s="(\d)"\/>/g, (cell, reference: string, style: string) =>
        /[DF]/.test(reference) ? `<c s='${style}' r='${reference}' ></c>` : cell,
      )
      .replace(/<row r="(1\d)" spans="1:26"/g, '\n  <row spans="1:26"  r="$1"')
      .replace(/<\/f><v>[^<]*<\/v>/g, '</f>')
      .replace(/<f>/g, '<f aca="false">')
      .replace(/ \/>|\/>/g, ' />')
      .replace('hidden="1"', 'hidden="true"'),
  )
  const call = visit('2026-10-09', [
    ['5068', 5, 7],
    ['5099', 3],
  ])
  const { lines, bytes } = await write(mixed, [call])
  expect(lines).toContain("added to the card's Set Up Sheet: 5099 (row 31, column Z)")
  expect(await cells(bytes, 'B16', 'D16', 'F16', 'G16', 'G17', 'Z7', 'Z16')).toEqual([46304, 10, 26, 5, 7, 5099, 3])

  // The rows for calls end where the averages begin, even if the workbook was saved without their results.
  const months = ['02', '03', '04', '05', '06'].map(month => visit(`2026-${month}-06`))
  // Six calls for five pairs. Row 26 has lost its results here, and still must not be taken for a
  // free row.
  expect((await write(mixed, [call, ...months])).lines).toContain("NO ROOM for 1 -- the card's empty rows ran out")
})

describe('formulas that other cells live on', () => {
  // Makes reference the cell that holds the formula for a whole range. The pattern has two groups,
  // so the $6 in the formula is not taken for one and goes in as it stands.
  const held =
    (reference: string, range: string, { type = 'shared', formula = `G$6-G16` } = {}) =>
    (sheet: string) =>
      sheet.replace(
        new RegExp(`<c r="${reference}"([^>]*?)(/>|>.*?</c>)`),
        `<c r="${reference}" s="2"><f t="${type}" ref="${range}" si="0">${formula}</f><v>0</v></c>`,
      )
  const share = (sheet: string, ...references: string[]) =>
    references.reduce(
      (text, reference) =>
        text.replace(new RegExp(`(<c r="${reference}"[^>]*>)<f>.*?</f>`), '$1<f t="shared" si="0"/>'),
      sheet,
    )
  const october = visit('2026-10-09', [
    ['5068', 5, 7],
    ['5070', 2, 1],
  ])

  test('move to the next cell that keeps its own', async () => {
    const parts = edited(cardParts(), sheet => share(held('G17', 'G17:Z19')(sheet), 'H17', 'Z17', 'G19', 'H19'))
    const { lines, bytes } = await write(parts, [october])
    expect(lines.at(-1)).toBe('1 of 1 rows read back with their dates')
    expect(await cells(bytes, 'G17', 'H17')).toEqual([7, 1])
    // G17 and H17 both get a figure, so Z17 is the next to hold the formula, rewritten from
    // G$6-G16 to Z$6-Z16. The range stays, and G19 and H19 still work out from the cells above
    // them.
    expect(await entryText(readZip(bytes!), runsheet)).toContain('<f t="shared" ref="G17:Z19" si="0">Z$6-Z16</f>')
    const rows = (await reader(bytes!)).Sheets['Runsheet']!['!data']!
    expect([rows[16]![25]!.f, rows[18]![6]!.f, rows[18]![7]!.f]).toEqual(['Z$6-Z16', 'G$6-G18', 'H$6-H18'])
  })

  test('stay where they can’t move, and the card is told', async () => {
    // SUM(G:G) names a whole column, which shifted can't move, and an array formula is not handed
    // on either. The orders are then not written into those cells, but the counts above them are.
    for (const [change, kept] of [
      [(sheet: string) => share(held('G17', 'G17:G19', { formula: 'SUM(G:G)' })(sheet), 'G19'), 'G17'],
      [held('G17', 'G17:H17', { type: 'array' }), 'G17, H17'],
    ] as const) {
      const { lines, bytes } = await write(edited(cardParts(), change), [october])
      expect(lines).toContain(`fill cells left as the card's own formula (shared-formula masters): ${kept}`)
      expect(await cells(bytes, 'G16', 'H16')).toEqual([5, 2])
      // If there is no place for an order, it isn't tried again each time.
      const ordered = [visit('2026-10-09', [['5068', null, 7]])]
      const first = await write(edited(cardParts(), change), ordered)
      expect(await writeCard(reader, first.bytes!, 'x.xlsx', context(ordered))).toMatchObject({ ok: true, bytes: null })
    }
    // A fill cell can go on working out its own result, but a count has to be written into G16
    // itself. So the whole card is refused here.
    await expect(write(edited(cardParts(), held('G16', 'G16:G18', { type: 'array' })), [october])).rejects.toThrow(
      'G16 holds a formula that other cells need',
    )
  })

  // What has a dollar sign stays and the rest moves: $G16 becomes $G18. Names of sheets and
  // functions, texts in quotes and 1E5 may look like cells and are left alone. The last four give
  // null: whole columns, whole rows, a table's column, and XFD, after which a sheet has no more
  // columns.
  test.each([
    ['IF(G16="","",G$6-$G16)', 'IF(J18="","",J$6-$G18)'],
    ['IF(G16=&quot;G1&quot;&amp;"A1",LOG10(AZ9),TAX.A1)', 'IF(J18=&quot;G1&quot;&amp;"A1",LOG10(BC11),TAX.A1)'],
    ["'Set Up A1'!B2+Q1!$B$2+1E5", "'Set Up A1'!E4+Q1!$B$2+1E5"],
    ['SUM(G1:H2)', 'SUM(J3:K4)'],
    ['SUM(G:$H)', null],
    ['SUM(2:3)', null],
    ['Parts[@Par]', null],
    ['XFD1', null],
  ])('%s reads, two rows down and three columns on, %s', (formula, moved) => {
    expect(shifted(formula, 2, 3)).toBe(moved)
  })
})

test('what cannot be kept whole is refused in a sentence', async () => {
  const october = [visit('2026-10-09')]
  const refusals: [Parts, string][] = [
    [
      edited(cardParts(), sheet => sheet.replace(/<row r="16".*?<\/row>/, '<row r="16"/>')),
      'row 16 is not on the sheet',
    ],
    [edited(cardParts(), sheet => sheet.replace('<c r="D16"', '<c')), 'its cells do not say where they stand'],
    [
      edited(
        cardParts(),
        text => text.replace('Target="calcChain.xml"', 'Target="../xl/calcChain.xml"'),
        'xl/_rels/workbook.xml.rels',
      ),
      "its list of formulas can't be taken out of xl/_rels/workbook.xml.rels",
    ],
  ]
  for (const [parts, why] of refusals) await expect(write(parts, october)).rejects.toThrow(why)

  const renamed = (from: string, to: string) => edited(cardParts(), text => text.replace(from, to), 'xl/workbook.xml')
  for (const [parts, why] of [
    [renamed('name="Runsheet"', 'name="runsheet"'), 'no Runsheet sheet -- left alone'],
    [
      renamed('<sheets>', '<workbookPr date1904="1"/><sheets>'),
      'could not use its dates, which it counts from 1904 -- left alone',
    ],
    [cardParts({ name: 'Elm Street', no: '7' }), 'no account on this territory matches "Elm Street" -- left alone'],
  ] as [Parts, string][]) {
    const { lines, ok, bytes } = await write(parts, october, { accts: [{ id: 'main', name: 'Main' }] })
    expect([lines.at(-1), ok, bytes]).toEqual([why, false, null])
  }
  // The end record stands at the end of the archive, so the first 2000 bytes lack it. readZip
  // throws, and writeCard turns that into a line.
  const whole = zipped(cardParts())
  const { lines } = await writeCard(reader, whole.slice(0, 2000), 'x.xlsx', context(october))
  expect(lines).toEqual(['could not read it (the file is damaged, or holds too much)'])
  expect(() => readZip(whole.slice(0, 2000))).toThrow('not a zip file (no end-of-central-directory record)')
})

test('a workbook that names no calculation is asked for one where the format wants it', async () => {
  const parts = edited(
    cardParts(),
    text => text.replace('<calcPr calcId="191029"/>', '<pivotCaches/><extLst/>'),
    'xl/workbook.xml',
  )
  // No call is added, and the request still goes in. The format wants calcPr after sheets and
  // before pivotCaches and extLst.
  const { bytes } = await apply(zipped(parts), runsheet, { adds: [], fills: [] })
  expect(await entryText(readZip(bytes), 'xl/workbook.xml')).toContain(
    '</sheets><calcPr fullCalcOnLoad="1"/><pivotCaches/><extLst/></workbook>',
  )
})

test('the card is its account’s by name, by number, by the file’s name; of two stores of one name the number tells', async () => {
  const accts = [
    { id: 'main', name: 'Alder Ford' },
    { id: 'west', name: 'Alder Ford West' },
    { id: 'elm', name: 'Elm' },
  ]
  const noOf = new Map([
    ['main', '410'],
    ['west', '460'],
    ['elm', '470-01'],
  ])
  // Zeros in front don't count. An ending such as -02 counts only if both numbers have one:
  // 0000410-02 is 410 and 0470 is 470-01, but 0470-02 is not. A number that fits no account also
  // keeps the names from deciding: Alder Ford with 999 has none.
  for (const [name, no, file, whose] of [
    [' alder  FORD ', '', 'x.xlsx', 'main'],
    ['Alder Ford', '00460', 'x.xlsx', 'west'],
    ['Alder Ford', '0000410-02', 'x.xlsx', 'main'],
    // Another store of that name, in somebody else's territory.
    ['Alder Ford', '999', 'Alder Ford.xlsx', undefined],
    ['Somebody', '00410', 'x.xlsx', 'main'],
    ['Elm', '0470', 'x.xlsx', 'elm'],
    // Another store of the same chain.
    ['Elm', '0470-02', 'Elm.xlsx', undefined],
    ['', '', 'Cards/Elm 2026.XLSX', 'elm'],
  ] as const) {
    const written = await writeCard(reader, zipped(cardParts({ name, no })), file, context([], { accts, noOf }))
    expect([name, no, written.account?.id]).toEqual([name, no, whose])
  }
})

test('a part finds its column however it is spelled, and none where two could be meant', () => {
  const columns = (...parts: string[]) => parts.map((part, i) => ({ col: 7 + i, part }))
  // The closest spelling wins: pm44a is PM44A but for its case. PM 44 A fits both headings equally
  // and gets none, until canon says which product each is. Zeros in front are overlooked where one
  // heading is meant: 003050 finds 3050, but 00123 could be either of two.
  for (const [headings, part, column, canon] of [
    [columns('PM-44-A', 'PM44A'), 'pm44a', 8],
    [columns('PM-44-A', 'PM44A'), 'PM 44 A', undefined],
    [columns('PM-44-A', 'PM44A'), 'PM 44 A', 7, (each: string) => (each === 'PM44A' ? 'other' : 'one')],
    [columns('0123', '123'), '123', 8],
    [columns('0123', '123'), '00123', undefined],
    [columns('5068', '5068'), '5068', 8],
    [columns('3050'), '003050', 7],
  ] as const) {
    expect([part, colMap([...headings], canon)(part)]).toEqual([part, column])
  }
})

test('two products whose numbers differ in their zeros have a column each', async () => {
  // canon tells the two numbers apart, so 005068 can't share column G with 5068. Its heading is a
  // text, which keeps the zeros, while 5099 in the tests above is written as a number.
  const canon = (part: string) => (['5068', '005068'].includes(part) ? part : '')
  const call = visit('2026-10-09', [
    ['5068', 8],
    ['005068', 5],
  ])
  const { lines, bytes } = await write(cardParts(), [call], { canon })
  expect(lines).toContain("added to the card's Set Up Sheet: 005068 (row 31, column Z)")
  expect(await cells(bytes, 'G16', 'Z7', 'Z16')).toEqual([8, '005068', 5])
})

test('two lines of one part are one figure', () => {
  // 3 and 4 make 7, and null and 2 make 2. PM44 and PM-44 share a column, and the first spelling
  // stays.
  const { adds } = plan({ cols: () => 7, existing: new Set(), free: [8] }, [
    visit('2026-10-09', [
      ['PM44', 3, null],
      ['PM-44', 4, 2],
    ]),
  ])
  expect(adds[0]!.cells).toEqual([{ col: 7, part: 'PM44', counted: 7, ordered: 2 }])
})

test('days and columns are counted as a spreadsheet does', async () => {
  expect([isoToSerial('2026-10-09'), serialToIso(46304.4), serialToIso(46017)]).toEqual([
    46304,
    '2026-10-09',
    '2025-12-26',
  ])
  // BA is 2 times 26 and 1, so 53. Columns are counted from 1, so 0 has no letters.
  expect([colNum('BA'), colLet(27), colLet(52), colLet(0)]).toEqual([53, 'AA', 'AZ', ''])
  // 8015550199 is too large for a day, so one of the four calls no longer counts as dated. Its row
  // isn't free for that: the first free one is still 16.
  const grid = readGrid(
    await reader(zipped(edited(cardParts(), sheet => sheet.replace('<v>46045</v>', '<v>8015550199</v>')))),
  )
  expect([grid!.dated, grid!.freeRows[0]]).toEqual([3, 16])
})
