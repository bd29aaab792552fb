// A store's workbook, part by part, as its spreadsheet program writes it: styles, shared texts, formulas and their list, a picture.
import { deflateRawSync } from 'node:zlib'
import { crc32 } from '../../public/session/index.ts'

/**
 * The order of the map is the order in the archive. Texts are packed as UTF-8, and a Uint8Array
 * with the bytes it has.
 */
export type Parts = Map<string, string | Uint8Array>

const head = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const main = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main'
const relations = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const packaged = 'http://schemas.openxmlformats.org/package/2006'

/**
 * Values go into the XML as they stand, so a caller who needs an ampersand has to pass it escaped.
 */
const text = (reference: string, value: string, style = 0) =>
  `<c r="${reference}" s="${style}" t="inlineStr"><is><t>${value}</t></is></c>`
const number = (reference: string, value: number, style = 0) => `<c r="${reference}" s="${style}"><v>${value}</v></c>`
/**
 * A formula's saved result is taken for a number unless t says str, so a text, even an empty one,
 * needs the mark.
 */
const formula = (reference: string, what: string, value: string | number, style = 0) =>
  `<c r="${reference}" s="${style}"${typeof value === 'string' ? ' t="str"' : ''}><f>${what}</f><v>${value}</v></c>`
const row = (n: number, ...cells: string[]) =>
  `<row r="${n}" spans="1:26" ht="15" customHeight="1">${cells.join('')}</row>`

/**
 * The format fixes the order of these elements: cols has to come before sheetData, and pageMargins
 * after it.
 */
const sheet = (rows: string[], { cols = '', last = 'H40' } = {}) =>
  `${head}<worksheet xmlns="${main}" xmlns:r="${relations}"><dimension ref="A1:${last}"/><sheetFormatPr defaultRowHeight="15"/>` +
  `${cols}<sheetData>${rows.join('')}</sheetData><pageMargins left="0.7" right="0.7" top="0.75" bottom="0.75" header="0.3" footer="0.3"/></worksheet>`

/**
 * DATE and BOX are places in the cellXfs list of styles.xml below, counted from 0: a date format,
 * and centred. An entry put in before them would shift both.
 */
const DATE = 1
const BOX = 2

/** The two empty rows of a call: one for what was counted, and one for what was filled. */
const pair = (n: number) => [
  row(
    n,
    ...['B', 'D', 'E', 'F', 'G', 'H', 'Z'].map(column => `<c r="${column}${n}" s="${column === 'B' ? DATE : BOX}"/>`),
  ),
  row(
    n + 1,
    `<c r="B${n + 1}" s="${BOX}"/>`,
    ...['G', 'H', 'Z'].map(column =>
      formula(`${column}${n + 1}`, `IF(${column}${n}="","",${column}$6-${column}${n})`, '', BOX),
    ),
  ),
]

/**
 * The second row has the results that a spreadsheet would have saved: par less count, so a par of
 * 10 and a count of 5 give 5. The 10 and the 4 repeat the pars in C12 and C13 of the Set Up Sheet
 * and have to change with them.
 */
const call = (n: number, [week, month, day, year]: number[], counts: [number, number]) => [
  row(
    n,
    number(`B${n}`, week!, DATE),
    number(`D${n}`, month!, BOX),
    number(`E${n}`, day!, BOX),
    number(`F${n}`, year!, BOX),
    number(`G${n}`, counts[0], BOX),
    number(`H${n}`, counts[1], BOX),
    `<c r="Z${n}" s="${BOX}"/>`,
  ),
  row(
    n + 1,
    formula(`G${n + 1}`, `IF(G${n}="","",G$6-G${n})`, 10 - counts[0], BOX),
    formula(`H${n + 1}`, `IF(H${n}="","",H$6-H${n})`, 4 - counts[1], BOX),
    formula(`Z${n + 1}`, `IF(Z${n}="","",Z$6-Z${n})`, '', BOX),
  ),
]

/**
 * This pair takes rows 24 and 25, so row 26 with the averages follows directly, and SUM(G8:G25)
 * still covers the pair.
 */
const lastPair = 24

/**
 * A workbook with two parts, four calls in January 2026, and five empty pairs of rows. Column Z is free for another part, which it reads from row 31
 * of the Set Up Sheet.
 */
export function cardParts({ name = 'Fill in the Info Sheet', no = '00412' } = {}): Parts {
  // Z6 and Z7 read the empty row 31 of the Set Up Sheet and so are 0. Columns 20 to 30 are hidden
  // as one block, with Z, the 26th, among them.
  const runsheet = sheet(
    [
      row(
        6,
        ...['G', 'H', 'Z'].map((column, i) =>
          formula(`${column}6`, `'Set Up Sheet'!$C${[12, 13, 31][i]}`, [10, 4, 0][i]!),
        ),
      ),
      row(
        7,
        text('B7', 'W/E'),
        ...['G', 'H', 'Z'].map((column, i) =>
          formula(`${column}7`, `'Set Up Sheet'!$B${[12, 13, 31][i]}`, [5068, 5070, 0][i]!, BOX),
        ),
      ),
      ...call(8, [46024, 1, 2, 26], [5, 1]),
      ...call(10, [46031, 1, 9, 26], [6, 2]),
      ...call(12, [46038, 1, 16, 26], [7, 3]),
      ...call(14, [46045, 1, 23, 26], [8, 4]),
      ...[16, 18, 20, 22, lastPair].flatMap(pair),
      row(26, formula('B26', 'AVERAGE(G8:G25)', 6.5), formula('G26', 'SUM(G8:G25)', 40)),
    ],
    {
      cols: '<cols><col min="2" max="2" width="11" customWidth="1"/><col min="20" max="30" width="9.5" hidden="1" customWidth="1"/></cols>',
      last: 'Z26',
    },
  )
  const setUp = sheet([
    row(11, text('B11', 'Part Numbers'), text('C11', 'Par'), text('H11', 'Service')),
    row(12, number('B12', 5068), number('C12', 10), text('H12', 'Fuel &amp; air')),
    row(13, number('B13', 5070), number('C13', 4), text('H13', 'Coolant')),
    row(31, '<c r="A31" s="2"/><c r="B31" s="2"/><c r="C31" s="2"/>'),
  ])
  // The default name is no account's, so such a card has to be found by its number or by the
  // file's name.
  const info = sheet([
    row(2, text('A2', 'Account #'), text('B2', no)),
    row(3, text('A3', 'Name of account'), text('B3', name)),
  ])
  // The place in this list gives a sheet its file number, its sheetId and its rId. The paths below
  // and the 3 in calcChain.xml rely on the Runsheet being third.
  const names = ['Set Up Sheet', 'Info Sheet', 'Runsheet']
  const type = 'application/vnd.openxmlformats-officedocument.spreadsheetml'
  // Read from the finished sheet, so that the list names just the cells that do hold a formula.
  const formulas = Array.from(runsheet.matchAll(/<c r="(\w+)"[^>]*><f>/g), ([, reference]) => reference!)
  return new Map<string, string | Uint8Array>([
    [
      '[Content_Types].xml',
      `${head}<Types xmlns="${packaged}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>` +
        `<Default Extension="xml" ContentType="application/xml"/><Default Extension="png" ContentType="image/png"/>` +
        `<Override PartName="/xl/workbook.xml" ContentType="${type}.sheet.main+xml"/>` +
        names
          .map((_, i) => `<Override PartName="/xl/worksheets/sheet${i + 1}.xml" ContentType="${type}.worksheet+xml"/>`)
          .join('') +
        `<Override PartName="/xl/styles.xml" ContentType="${type}.styles+xml"/>` +
        `<Override PartName="/xl/calcChain.xml" ContentType="${type}.calcChain+xml"/></Types>`,
    ],
    [
      '_rels/.rels',
      `${head}<Relationships xmlns="${packaged}/relationships"><Relationship Id="rId1" Type="${relations}/officeDocument" Target="xl/workbook.xml"/></Relationships>`,
    ],
    [
      'xl/workbook.xml',
      `${head}<workbook xmlns="${main}" xmlns:r="${relations}"><sheets>` +
        names.map((each, i) => `<sheet name="${each}" sheetId="${i + 1}" r:id="rId${i + 1}"/>`).join('') +
        '</sheets><calcPr calcId="191029"/></workbook>',
    ],
    [
      'xl/_rels/workbook.xml.rels',
      `${head}<Relationships xmlns="${packaged}/relationships">` +
        names
          .map(
            (_, i) =>
              `<Relationship Id="rId${i + 1}" Type="${relations}/worksheet" Target="worksheets/sheet${i + 1}.xml"/>`,
          )
          .join('') +
        `<Relationship Id="rId4" Type="${relations}/styles" Target="styles.xml"/><Relationship Id="rId5" Type="${relations}/calcChain" Target="calcChain.xml"/></Relationships>`,
    ],
    ['xl/worksheets/sheet1.xml', setUp],
    ['xl/worksheets/sheet2.xml', info],
    ['xl/worksheets/sheet3.xml', runsheet],
    [
      'xl/styles.xml',
      `${head}<styleSheet xmlns="${main}"><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts>` +
        '<fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills>' +
        '<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders><cellStyleXfs count="1"><xf/></cellStyleXfs>' +
        '<cellXfs count="3"><xf/><xf numFmtId="14" applyNumberFormat="1"/><xf applyAlignment="1"><alignment horizontal="center"/></xf></cellXfs></styleSheet>',
    ],
    [
      'xl/calcChain.xml',
      `${head}<calcChain xmlns="${main}">${formulas.map(reference => `<c r="${reference}" i="3"/>`).join('')}</calcChain>`,
    ],
    ['xl/media/image1.png', Uint8Array.from({ length: 3000 }, (_, i) => (i * i) % 251)],
  ])
}

/** How other programs may write such an archive. */
export interface Packing {
  /** Checksum and sizes follow the content. */
  descriptors?: boolean
  /**
   * The content goes in as it is, method 0, and not deflated, method 8.
   */
  stored?: boolean
  /**
   * Stands at the very end of the archive, so the end record is no longer its last 22 bytes. The
   * field for its length has 16 bits, which allows 65,535 bytes.
   */
  comment?: string
}

export function zipped(
  parts: Parts,
  { descriptors = false, stored = false, comment = '' }: Packing = {},
): Uint8Array<ArrayBuffer> {
  const [files, directory]: [Buffer[], Buffer[]] = [[], []]
  // Where the next file begins. The directory needs it for each entry, and after the last file it
  // is where the directory itself begins.
  let at = 0
  for (const [name, part] of parts) {
    const content = Buffer.from(part)
    const data = stored ? content : deflateRawSync(content)
    // Checksum, packed size, full size: both headers and the descriptor want them in this order.
    const sizes = [crc32(content), data.length, content.length]
    const header = (signature: number, known: boolean, length: number) => {
      const bytes = Buffer.alloc(length)
      // The directory's header has one more field of two bytes before these, so each offset is 2
      // further on: the flags are at 8 instead of 6.
      const from = length === 46 ? 6 : 4
      bytes.writeUInt32LE(signature)
      // Flag 8 says that checksum and sizes follow the content. The local header then keeps zeros
      // in their place, while the directory has them in either case.
      bytes.writeUInt16LE(descriptors ? 8 : 0, from + 2)
      bytes.writeUInt16LE(stored ? 0 : 8, from + 4)
      // Time and date in one go, and fixed, so that the same parts give the same bytes.
      bytes.writeUInt32LE(0x5d21_6000, from + 6)
      if (known) sizes.forEach((size, i) => bytes.writeUInt32LE(size, from + 10 + 4 * i))
      bytes.writeUInt16LE(Buffer.byteLength(name), from + 22)
      return bytes
    }
    const local = header(0x04034b50, !descriptors, 30)
    // An extra field that only this header has, and not the directory.
    local.writeUInt16LE(4, 28)
    const after = Buffer.alloc(descriptors ? 12 : 0)
    if (descriptors) sizes.forEach((size, i) => after.writeUInt32LE(size, 4 * i))
    const central = header(0x02014b50, true, 46)
    central.writeUInt32LE(at, 42)
    directory.push(central, Buffer.from(name))
    // The four bytes are the extra field whose length was set at 28. The content therefore begins
    // 4 bytes later than a reader would work out from the directory, which has no extra field.
    const file = Buffer.concat([local, Buffer.from(name), Buffer.from([0xfe, 0xca, 0, 0]), data, after])
    files.push(file)
    at += file.length
  }
  const end = Buffer.alloc(22)
  end.writeUInt32LE(0x06054b50)
  end.writeUInt16LE(parts.size, 8)
  end.writeUInt16LE(parts.size, 10)
  end.writeUInt32LE(Buffer.concat(directory).length, 12)
  end.writeUInt32LE(at, 16)
  end.writeUInt16LE(Buffer.byteLength(comment), 20)
  return new Uint8Array(Buffer.concat([...files, ...directory, end, Buffer.from(comment)]))
}
