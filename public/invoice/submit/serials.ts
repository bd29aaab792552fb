// The dialog for the serial numbers of machines that an invoice sells. They are entered before the store signs, because a signed invoice's lines
// can't change.
import { saveRows, whyNot } from '../../data/index.ts'
import { client, manyMachinesWarning, tell, withButtonOff, withDialogLocked } from '../../page/index.ts'
import { closeModal, openModal, isInked } from '../../session/index.ts'
import { $, counted, draw, html, isCovered, type Markup } from '../../theme/index.ts'
import { changed, isWriteoff, page, whenChanged, type Line } from '../state.ts'

/** The ids of the documents for which the dialog for serial numbers has opened by itself. It does that once for each document. */
const SERIAL_ASKED = new Set<string>()

/** How many machines a line sells. */
const unitsOf = ({ qty }: Line): number => Math.max(0, Math.floor(Number(qty)))
/** A serial number for each machine of a line; empty where it is missing. */
const serialsOf = (line: Line): string[] =>
  Array.from({ length: unitsOf(line) }, (_, i) => (line.serials?.[i] ?? '').trim())
export const serialsMissing = (lines: Line[]): boolean => lines.some(line => serialsOf(line).includes(''))

/** The lines that sell machines. A machine that is written off on a throw-away account is not sold. */
export function machinesSold(): Line[] {
  const { doc, lines, kinds } = page.PAPER!
  if (doc.kind !== 'product' || doc.status === 'void' || isWriteoff()) return []
  return lines.filter(line => unitsOf(line) && kinds[line.product_id ?? ''] === 'equipment')
}

function machineRows(line: Line, at: number): Markup {
  const serials = serialsOf(line)
  return html`<h3><span class="mono">${line.part_no}</span> ${line.description}${serials.length > 1 && ` · ${serials.length} machines`}</h3>
    <div class="fields">${serials.map(
      (serial, i) => html`<label class="f">${serials.length > 1 ? `Machine ${i + 1}` : 'Serial'}
      <input data-line="${at}" value="${serial}" autocomplete="off" autocapitalize="characters" autocorrect="off" spellcheck="false"></label>`,
    )}</div>`
}

const boxes = () => [...$('serialRows').querySelectorAll('input')]

/** The lines with machines whose serial numbers the dialog asks for. */
let machines: Line[] = []
/** Closes the dialog, and answers `askSerials` whether the numbers were saved. */
let resolveSaved: (saved: boolean) => void = () => {}

/** Asks for the serial numbers of the machines on these lines. Answers whether they were saved. */
export function askSerials(lines: Line[]): Promise<boolean> {
  machines = lines
  const n = lines.reduce((sum, line) => sum + unitsOf(line), 0)
  $('serialSub').textContent =
    `This invoice sells ${counted(n, 'machine')}. Read each serial off the machine. ` +
    "They are saved on the invoice and go onto the account's equipment when it is signed."
  draw($('serialRows'), html`${lines.map(machineRows)}`)
  tell('serialMsg', '')
  openModal(
    'mSerial',
    boxes().find(box => !box.value),
  )
  return new Promise(resolve => {
    resolveSaved = saved => {
      closeModal('mSerial')
      resolve(saved)
    }
  })
}

/** Saves the typed serial numbers, line by line. Answers why one could not be saved, or null. The lines before that stay saved. */
async function writeSerials(): Promise<string | null> {
  for (const [at, line] of machines.entries()) {
    const typed = boxes()
      .filter(box => box.dataset.line === String(at))
      .map(box => box.value.trim())
    const { id, part_no, serials: known } = line
    const isSame = typed.join('\n') === serialsOf(line).join('\n')
    const serials = isSame ? known : typed.some(Boolean) ? typed : null
    const row = { key: { id }, now: { serials }, known: { serials: known } }
    const answer = await saveRows(
      client,
      'rn_invoice_lines',
      [row],
      (_, stands) => `${part_no} has ${(stands as string[] | null)?.join(', ') ?? 'none'} now`,
    )
    if (answer.error) return whyNot('Not saved', answer.error.message)
    line.serials = serials
  }
  return null
}

async function save(): Promise<void> {
  tell('serialMsg', '')
  const why = await withDialogLocked('mSerial', () => withButtonOff('serialSave', 'Saving…', writeSerials))
  if (why) return tell('serialMsg', why)
  await changed('paper')
  resolveSaved(true)
}

/**
 * Shows the button "Serial numbers" if the document sells machines. `ask`: if numbers are missing, the dialog for them opens without a press, once
 * for each document.
 */
function drawSerials(ask: boolean): void {
  const doc = page.SHOWING
  $('serialsBtn').hidden = true
  if (!doc || isInked(doc)) return
  const sold = machinesSold()
  if (!sold.length || manyMachinesWarning(sold)) return
  const missing = serialsMissing(sold)
  $('serialsBtn').textContent = missing ? 'Serial numbers needed' : 'Serial numbers'
  $('serialsBtn').classList.toggle('go', missing)
  $('serialsBtn').hidden = false
  if (!ask || !missing || SERIAL_ASKED.has(doc.id) || isCovered()) return
  SERIAL_ASKED.add(doc.id)
  void askSerials(sold)
}

export function wireSerials(): void {
  whenChanged(['doc'], () => drawSerials(true))
  whenChanged(['paper'], () => drawSerials(false))
  $('serialsBtn').addEventListener('click', () => void askSerials(machinesSold()))
  $('serialSkip').addEventListener('click', () => resolveSaved(false))
  $('serialSave').addEventListener('click', () => void save())
  $('serialRows').addEventListener('keydown', event => {
    if (event.key !== 'Enter') return
    event.preventDefault()
    // A scanner ends each number with Enter, and so walks down the list.
    const next = boxes()[boxes().indexOf(event.target as HTMLInputElement) + 1]
    if (next) next.focus()
    else $('serialSave').click()
  })
}
