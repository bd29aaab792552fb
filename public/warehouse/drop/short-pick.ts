// The dialog for a short delivery: somebody types how much of each line really goes out, before the customer signs. More than was ordered is refused.
import {
  NOT_ALLOWED,
  saveRows,
  sayValueNow,
  tellsOutcome,
  type Client,
  type Row,
  type SayValue,
} from '../../data/index.ts'
import { noSignal, numberIn, openDialog, rnKeypad, timeLimit } from '../../session/index.ts'
import { assign, counted, html } from '../../theme/index.ts'

/** What somebody has changed in the dialog for a short delivery. */
interface ShortPick {
  /** How many lines changed their quantity. */
  n: number
  /** The changed lines in words, each with what was ordered and what goes out now: "A12 5 → 3". */
  said: string
}

/** A line of the document, as it was when the dialog opened. */
type Line = Pick<
  Row<'rn_invoice_lines'>,
  'id' | 'part_no' | 'description' | 'qty' | 'qty_asked' | 'short_note' | 'qty_back'
>

/** A line of the document, with its figures as they are now. */
interface PickLine {
  line: Line
  /** The quantity that was ordered. */
  asked: number
  /** The quantity that the line had when the dialog opened. */
  before: number
  /** The quantity that the line has on file now, as far as the dialog knows. */
  qty: number
  /** Why less goes out than was ordered. */
  note: string | null
  /** How many of the pieces that were packed come back to the warehouse; null if none. */
  back: number | null
  /** Whether the line on file may have other figures than the dialog knows: a save got no answer, or somebody else has changed the line. */
  unsure: boolean
}

function pickLineOf(line: Line): PickLine {
  const qty = Number(line.qty)
  return {
    line,
    asked: Number(line.qty_asked ?? qty),
    before: qty,
    qty,
    note: line.short_note,
    back: line.qty_back,
    unsure: false,
  }
}

/** The quantity typed for a line, or a sentence that says why it can't be used. Null if the box is empty: the line then stays as it is. */
function typedIn({ value }: HTMLInputElement, { line, asked, before }: PickLine): number | string | null {
  if (!value.trim()) return null
  const typed = numberIn(value)
  if (typed === null || typed < 0) return `${line.part_no}: that is not a quantity.`
  const typedQty = typed === before ? before : Math.round(typed)
  if (typedQty <= asked) return typedQty
  return `${line.part_no}: the order asked for ${asked} — a short pick only goes down. To send more, change the order on the visit.`
}

/** What the dialog answers, by the lines as they are now. */
function outcome(lines: PickLine[]): ShortPick {
  const changed = lines.filter(({ qty, before }) => qty !== before)
  return {
    n: changed.length,
    said: changed.map(({ line, asked, qty }) => `${line.part_no} ${asked} → ${qty}`).join(', '),
  }
}

/** What columns are called in the message that somebody else has changed them. */
const fieldNames: Record<string, string> = { qty: 'Going', qty_back: 'what comes back' }
const sayValue: SayValue = (field, stands) => sayValueNow(fieldNames[field] ?? 'the reason', stands)

/** How many pieces of a line come back to the warehouse. Pieces that were never packed are still there, and don't count. */
function backOf({ qty: before, back }: PickLine, qty: number, comesBack: boolean): number | null {
  /** How many more pieces come back than was recorded before; below 0 if fewer do. */
  const more = comesBack || qty > before ? before - qty : 0
  return Math.max(0, (back ?? 0) + more) || null
}

const notKnown = 'The short pick may not be recorded in full: check the document before anybody signs it.'

/**
 * Opens the dialog for a short delivery. Answers what was recorded, or null. `label`: what the dialog calls the document. `isPulled`: whether the
 * goods are packed already, as far as the screen knows.
 */
export async function rnShortPick(
  client: Client,
  invoiceId: string,
  { label, isPulled = false }: { label?: string; isPulled?: boolean } = {},
): Promise<ShortPick | { error: string } | null> {
  const readLines = () =>
    client
      .from('rn_invoice_lines')
      .select('id, part_no, description, qty, qty_asked, short_note, qty_back, rn_invoices(pulled_at)')
      .eq('invoice_id', invoiceId)
      .order('sort')
  const { data, error, status } = await readLines()
  if (error) return { error: status ? error.message : noSignal }
  if (!data.length) return { error: 'This document has no lines.' }
  const pickLines = data.map(pickLineOf)
  // Whether the goods are packed already: what the store doesn't get may then have to come back to the warehouse. `isPulled` counts, too: a login
  // that sees no prices may not read the document itself.
  const isBoxed = isPulled || !!data[0]!.rn_invoices?.pulled_at

  const dialog = openDialog<ShortPick | null>('rnShort', {
    title: 'Short pick',
    result: null,
    content: html`
    <p class="sub">${label && `${label} — `}type what is actually going out. <b>Asked</b> is what the order wanted;
      the customer signs for what you type.
      A line can only go down here — to send more, change the order on the visit.</p>
    <table>
      <thead><tr><th>Part</th><th>Description</th><th class="n">Asked</th><th class="n">Going</th></tr></thead>
      <tbody>${pickLines.map(
        ({ line, asked, qty }) => html`<tr>
        <td class="mono">${line.part_no}</td><td>${line.description}</td><td class="n">${asked}</td>
        <td class="n"><input class="mini num" data-number inputmode="numeric" min="0" value="${qty}"
          aria-label="Going of ${line.part_no}"></td>
      </tr>`,
      )}</tbody>
    </table>
    ${
      isBoxed &&
      html`<fieldset><legend>What they don’t get</legend><div class="row">
        <label class="tick"><input type="radio" name="left" value="back"> comes back to the warehouse</label>
        <label class="tick"><input type="radio" name="left" value="never"> was never in the box</label></div></fieldset>`
    }
    <label class="f">Why (optional)
      <input id="rnShortWhy" placeholder="what was short, or why" value="${pickLines.find(({ note }) => note)?.note}"></label>`,
    buttons: html`<button type="button" class="btn" name="cancel">Cancel</button>
      <button type="button" class="btn go" name="record">Record it</button>`,
  })
  const { panel, part, say } = dialog
  const quantityBoxes = [...panel.querySelectorAll<HTMLInputElement>('input.mini')]

  /** What became of the goods that the store doesn't get: `back` to the warehouse, `never` packed, or undefined if nobody has said it. */
  const missingGoods = () => panel.querySelector<HTMLInputElement>('[name=left]:checked')?.value

  /** Saves a line. Answers why that failed, or null. */
  async function write(pickLine: PickLine, qty: number, note: string | null): Promise<string | null> {
    const { line, asked } = pickLine
    const back = backOf(pickLine, qty, missingGoods() === 'back')
    const row = {
      key: { id: line.id },
      now: { qty, short_note: note, ...(isBoxed && { qty_back: back }) },
      known: { qty: pickLine.qty, short_note: pickLine.note, qty_back: pickLine.back },
      along: { qty_asked: asked },
    }
    pickLine.unsure = true
    const answer = await saveRows(
      client,
      'rn_invoice_lines',
      [row],
      sayValue,
      'Record it again to put yours in its place.',
    )
    /** `others`: what somebody else has changed, if the save was refused for that. */
    const { data, error, status, others } = answer
    if (!status) return `${line.part_no}: ${noSignal}`
    if (tellsOutcome(answer) && !others) pickLine.unsure = data?.length === 0
    if (error)
      return `${line.part_no}: ${error.message === NOT_ALLOWED ? 'the document refused the change' : error.message}`
    // Nothing was written: the person was told that somebody else has changed the line, and has typed nothing new since.
    if (!data!.length) return null
    assign(pickLine, { qty, note, back: isBoxed ? back : pickLine.back })
    // The result is set after each line: the caller has to hear of this line even if a later one fails and the person leaves.
    dialog.result = outcome(pickLines)
    return null
  }

  /** Called when the dialog was closed after a lost answer: reads which changes are on file, to tell the caller. */
  async function readOutcome(): Promise<ShortPick | { error: string } | null> {
    const { data: now, status } = await readLines().abortSignal(timeLimit())
    if (!now) return { error: status ? notKnown : `${noSignal} ${notKnown}` }
    const changed = pickLines.filter(pickLine => {
      const line = now.find(({ id }) => id === pickLine.line.id)
      if (line) assign(pickLine, { qty: Number(line.qty), note: line.short_note, back: line.qty_back })
      return pickLine.qty !== pickLine.before || pickLine.note !== pickLine.line.short_note
    })
    return changed.length ? outcome(pickLines) : null
  }

  async function record(): Promise<void> {
    say('')
    const { value, defaultValue } = panel.querySelector<HTMLInputElement>('#rnShortWhy')!
    const typedReason = value.trim() || null
    const isTyped = value !== defaultValue
    // Each line may have a reason of its own. The one in the box replaces them all only if somebody has changed it now.
    const noteOf = ({ note }: PickLine) => (isTyped ? typedReason : (note ?? typedReason))
    /** The lines to save, each with its new quantity. */
    const changes: [PickLine, number][] = []
    for (const [i, pickLine] of pickLines.entries()) {
      const qty = typedIn(quantityBoxes[i]!, pickLine)
      if (typeof qty === 'string') {
        say(qty)
        return quantityBoxes[i]!.focus()
      }
      if (qty === null) continue
      if (qty !== pickLine.qty || pickLine.unsure || (isTyped && qty < pickLine.asked && typedReason !== pickLine.note))
        changes.push([pickLine, qty])
    }
    if (!changes.length) return say('Nothing changed.')
    if (isBoxed && !missingGoods() && changes.some(([pickLine, qty]) => qty < pickLine.qty)) {
      say('Does what they don’t get come back, or was it never in the box?')
      return panel.querySelector<HTMLInputElement>('[name=left]')!.focus()
    }
    const refusal = await dialog.whileSaving(async () => {
      for (const [going, qty] of changes) {
        const why = await write(going, qty, noteOf(going))
        if (why) return why
      }
      return null
    })
    if (!refusal) return dialog.close()
    const done = dialog.result?.n
    say(done ? `${refusal} (${counted(done, 'line')} already recorded)` : refusal)
  }

  part('record').addEventListener('click', () => void record())
  rnKeypad.claim(panel, 'input.mini')
  quantityBoxes[0]!.focus()
  quantityBoxes[0]!.select()
  const result = await dialog.closed
  return pickLines.some(({ unsure }) => unsure) ? readOutcome() : result
}
