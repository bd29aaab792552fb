// Posts the count sheet: as a count, or as a receipt of what the supplier has brought.
import { tell } from '../../page/index.ts'
import { numberIn } from '../../session/index.ts'
import { counted, rnConfirm } from '../../theme/index.ts'
import { tidy, toThousandth } from '../figures.ts'
import { page, type CountRow } from '../state.ts'
import { receiptWords } from '../orders/receive.ts'
import { enterCount, enterReceipt } from './ledger.ts'
import { onTheWay } from './on-the-way.ts'
import { setPostAct, withSheetLocked } from './posting.ts'
import { exitCount, renderCount, say } from './sheet.ts'

const untouchedWords = 'Lines you left blank are untouched.'

/** How many more were counted than expected; below 0 if fewer, and 0 for a blank line. */
const differenceOf = ({ expected, counted }: CountRow): number => {
  const typed = numberIn(counted)
  return typed === null ? 0 : toThousandth(typed - expected)
}

async function postCount(): Promise<void> {
  const rows = page.ROWS.filter(row => numberIn(row.counted) !== null)
  // How many of the counted lines differ from the ledger.
  const differing = rows.filter(row => differenceOf(row) !== 0).length
  if (!rows.length) return say('Nothing counted yet.')
  const onTheWayWords = await withSheetLocked('Looking…', () => onTheWay(rows))
  if ('why' in onTheWayWords) return say(`Failed: ${onTheWayWords.why}`)
  say('')
  const summary = `${counted(rows.length, 'line')} counted, ${differing} ${differing === 1 ? 'differs' : 'differ'} from what the ledger expected.`
  if (!(await rnConfirm(['Post this count?', summary, ...onTheWayWords, untouchedWords].join('\n\n'), { ok: 'Post' })))
    return
  const why = await withSheetLocked('Posting…', enterCount)
  if (!why) return exitCount()
  renderCount()
  say(why)
}

/** How many arrived, where a blank line counts as 0. */
const arrivedQty = ({ counted }: CountRow) => toThousandth(Math.max(0, numberIn(counted) ?? 0))

async function postReceipt(): Promise<void> {
  const lines = page.ROWS.filter(row => arrivedQty(row) > 0).map(row => ({
    part_no: row.part_no,
    qty: arrivedQty(row),
  }))
  const units = toThousandth(lines.reduce((sum, { qty }) => sum + qty, 0))
  if (!lines.length) return say('Nothing arrived yet — type what came in.')
  const summary = `${counted(lines.length, 'line')}, ${tidy(units)} ${units === 1 ? 'unit' : 'units'} onto ${page.LOC!.name || 'the warehouse'}.`
  if (!(await rnConfirm(['Post this receipt?', summary, untouchedWords].join('\n\n'), { ok: 'Post' }))) return
  const received = await withSheetLocked('Posting…', () => enterReceipt(lines))
  if (typeof received === 'string') return say(received)
  exitCount()
  // Whether an earlier press had posted these goods already, with other quantities.
  const hasOtherQtys =
    lines.length !== Object.keys(received).length || lines.some(({ part_no, qty }) => received[part_no] !== qty)
  tell('stockMsg', receiptWords(Object.values(received), hasOtherQtys), 'ok')
}

export function wirePost(): void {
  setPostAct('count', postCount)
  setPostAct('receive', postReceipt)
}
