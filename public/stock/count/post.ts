// What posting the sheet comes to: a count, or a receipt of what the supplier brought.
import { numberIn, tell } from '../../page/index.ts'
import { counted, rnConfirm } from '../../theme/index.ts'
import { exactly, tidy } from '../figures.ts'
import { readHand } from '../hand/read.ts'
import { page, type CountRow } from '../state.ts'
import { enter, type Entry } from './ledger.ts'
import { postsBy, writing } from './posting.ts'
import { exitCount, say } from './sheet.ts'

const untouched = 'Lines you left blank are untouched.'

/** Answers whether it is in the ledger. */
async function post(entry: Entry): Promise<boolean> {
  const why = await writing('Posting…', async () => {
    const why = await enter(entry)
    if (!why) await readHand()
    return why
  })
  if (why) say(`Failed: ${why}`)
  else exitCount()
  return !why
}

const differenceOf = ({ expected, counted }: CountRow): number => {
  const typed = numberIn(counted)
  return typed === null ? 0 : exactly(typed - expected)
}

export async function postCount(): Promise<void> {
  const n = page.ROWS.filter(row => numberIn(row.counted) !== null).length
  const m = page.ROWS.filter(row => differenceOf(row) !== 0).length
  if (!n) return say('Nothing counted yet.')
  const what = `${counted(n, 'line')} counted, ${m} ${m === 1 ? 'differs' : 'differ'} from what the ledger expected.`
  if (!(await rnConfirm(['Post this count?', what, untouched].join('\n\n'), { ok: 'Post' }))) return
  await post({
    kind: 'count',
    reason: 'count',
    notes: `${n} counted, ${m} adjusted`,
    due: differenceOf,
    about: (row, moved) => ({ counted: numberIn(row.counted), expected: exactly(row.expected + moved) }),
  })
}

const arrived = ({ counted }: CountRow) => Math.max(0, numberIn(counted) ?? 0)

export async function postReceipt(): Promise<void> {
  const n = page.ROWS.filter(row => arrived(row) > 0).length
  const units = exactly(page.ROWS.reduce((sum, row) => sum + arrived(row), 0))
  if (!n) return say('Nothing arrived yet — type what came in.')
  const what = `${counted(n, 'line')}, ${tidy(units)} ${units === 1 ? 'unit' : 'units'} onto ${page.LOC!.name || 'the warehouse'}.`
  if (!(await rnConfirm(['Post this receipt?', what, untouched].join('\n\n'), { ok: 'Post' }))) return
  const notes = `${counted(n, 'line')}, ${tidy(units)} units received`
  if (await post({ kind: 'receipt', reason: 'purchase', notes, due: arrived }))
    tell('stockMsg', `Received ${counted(n, 'line')}, ${tidy(units)} units.`, 'ok')
}

export function wirePost(): void {
  postsBy('count', postCount)
  postsBy('receive', postReceipt)
}
