// Runsheet workbooks to try the import with, beside the demonstration: `npx tsx tests/runsheets.ts` writes them to `data/runsheets/`, or to the
// folder that is named. The demonstration has no store Main Street Motors yet, and nobody has set up its Wren Street Auto.
import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { runsheetBook, type BookCall, type BookData } from './pages/runsheet-book.ts'

const folder = resolve(process.argv[2] ?? 'data/runsheets')

const parts = [
  { part_no: '115', par: 12, service: 'Oil system service', advisor: 2, tech: 1, time: 0.2 },
  { part_no: 'K7-5', par: 12, service: 'Injector cleaning', advisor: 2, tech: 1, time: 0.2 },
  { part_no: 'K9-1', par: 6, service: 'Intake valve service', advisor: 3, tech: 2, time: 0.6 },
  { part_no: 'S10', par: 8 },
]

/** Every other week up to today. */
const calls = Array.from({ length: 6 }, (_, i): BookCall => {
  const day = new Date(Date.now() - (6 - i) * 14 * 86_400_000)
  return { date: day.toISOString().slice(0, 10), counted: { 115: 4 + i, 'K7-5': 9 - i, 'K9-1': i % 4, S10: 5 } }
})

const books: Partial<BookData>[] = [
  {
    name: 'Main Street Motors',
    account_no: '0059412',
    phone: '(801) 555-0142',
    city: 'Provo',
    state: 'UT',
    zip: '84601',
  },
  {
    name: 'Wren Street Auto',
    account_no: '0059319',
    phone: '(801) 555-0139',
    address: '319 Wren Street',
    city: 'Provo',
    state: 'UT',
    zip: '84606',
    manufacturer: '',
    group: '',
    technicians: [{ name: 'Ivo Marsh', account: '4417203961' }],
  },
]

mkdirSync(folder, { recursive: true })
for (const book of books) {
  const file = join(folder, `${book.name} ${new Date().getFullYear()}.xlsx`)
  writeFileSync(file, runsheetBook({ price_list: 'Standard', parts, calls, ...book }))
  console.log(file)
}
