// Placing the order: it then waits to arrive at the warehouse, with the special orders that it buys for.
import { client, tell, whileOff } from '../page/index.ts'
import { exactly, rnCanonRow, rnKeyOf, rnToday, tidy, usDay } from '../session/index.ts'
import { $, counted, rnConfirm } from '../theme/index.ts'
import { settle, typedLines } from './leave.ts'
import { ordered, partOf, type Special } from './lines.ts'
import { page } from './state.ts'
import { totals } from './table.ts'
import { loadOpen } from './waiting.ts'

interface Press {
  id: string
  lines: number
  units: number
  riding: Special[]
  typed: string
}

/** One that got no answer. */
let lost: Press | null = null

const refused = (why: string): void => tell('orderMsg', `Not placed: ${why}`)

function placed({ lines, units, riding, typed }: Press): void {
  lost = null
  settle(typed)
  // They are bought now, also for whoever places a second order from the same table.
  page.SOS = page.SOS.filter(special => !riding.includes(special))
  tell(
    'orderMsg',
    `Placed — ${counted(lines, 'line')}, ${tidy(units)} units${
      riding.length > 0 ? `, ${counted(riding.length, 'special order')} riding on it` : ''
    }. Receive it at the warehouse when it arrives.`,
    'ok',
  )
  void loadOpen()
}

/** Whether the press before has landed after all, or the question can't be answered. Says so. */
async function isSettled(press: Press): Promise<boolean> {
  const { data, error } = await client.from('rn_stock_docs').select('id').eq('id', press.id)
  if (error) refused(error.message)
  else if (data.length) placed(press)
  return !!error || data.length > 0
}

async function place(): Promise<void> {
  if (lost && (await isSettled(lost))) return
  lost = null
  // A suggestion may land while the question stands: what is placed is what it asked about.
  const lines = page.LINES.filter(line => ordered(line) > 0)
  const p_lines = lines.map(line => ({
    part_no: line.part_no,
    product_id: rnCanonRow(line.part_no)?.id ?? null,
    qty: exactly(ordered(line)),
  }))
  const keys = new Set(lines.map(({ key }) => key))
  const riding = page.SOS.filter(special => special.status === 'approved' && keys.has(rnKeyOf(partOf(special))))
  const press = {
    id: crypto.randomUUID(),
    lines: lines.length,
    units: exactly(p_lines.reduce((sum, { qty }) => sum + qty, 0)),
    riding,
    typed: typedLines(),
  }
  const p_notes = `Placed ${usDay(rnToday())} at ${page.STOP} padding`
  const isAgreed = await rnConfirm(
    `Place a stock order of ${counted(press.lines, 'line')}, ${tidy(press.units)} units${
      riding.length > 0 ? `, buying for ${counted(riding.length, 'special order')}` : ''
    }?\n\n` +
      "It is then waiting to arrive at the warehouse; receive it on the warehouse's Inventory tab when it does.",
  )
  if (!isAgreed) return
  tell('orderMsg', 'Placing…', 'busy')
  const { error, status } = await client.rpc('rn_stock_order_place', {
    p_notes,
    p_lines,
    p_specials: riding.map(({ id }) => id),
    p_id: press.id,
  })
  if (!error) return placed(press)
  refused(error.message)
  if (status) return
  lost = press
  loadOpen.later()
}

export function wirePlace(): void {
  const button = $<HTMLButtonElement>('orderPlace')
  button.addEventListener('click', async () => {
    page.isPlacing = true
    try {
      await whileOff([button], place)
    } finally {
      page.isPlacing = false
      totals()
    }
  })
}
