// What every dialog has in which a store signs: the pad, the signer's name, the store's people to tap, and a message. Its markup includes
// `parts/sign.html`.
import { rnSignerNames, whyNot, type Signer } from '../data/index.ts'
import { mayLeave, money, numberIn, rnSignerChips, rnSignPad, toCents } from '../session/index.ts'
import { rnConfirm } from '../theme/index.ts'
import { tell } from './controls.ts'
import { guardUnsavedWork } from './leave.ts'

/** The columns of a signature: the drawing, or a note that the printed copy was signed. */
type InkToSave = { signature: string } | { signed_on_paper: true }

/** Says that a signature comes back later, where what it was given for can't be read after the browser has dropped the page. */
export const signatureKeptWords = 'The signature is kept, and comes back with the signal.'

export interface SignBox {
  /**
   * Starts with a clean pad. `name`: who signed last. `roster`: the store's people. Without them no names are offered. They have to be known by now:
   * names that came later would move the pad under the pen.
   */
  begin: (name: string | null, roster?: Signer[]) => void
  /** The signer's name, as it is in its box. */
  signer: () => string | null
  /** The signature to save; null if something is missing, or if the pad holds one that `paper` would lose. The dialog then says so. */
  ink: (how: 'pad' | 'paper') => InkToSave | null
  /** Says why nothing was saved. With a `status` of 0 nothing answered, and the drawing waits for the signal. */
  refuse: (words: string, status: number) => void
  /** The drawing as long as the dialog is open, for a page that the browser may drop; null if nothing is drawn. */
  unsaved: () => string | null
  /**
   * Puts back a drawing after `begin`, and says so. `drawing`: null if only the boxes were filled, which the caller has done again. `wasSent`: whether
   * the signature was sent and got no answer.
   */
  putBack: (drawing: string | null, wasSent: boolean) => Promise<void>
  /** Asks before a drawn signature is lost. The dialog's button for leaving has to call it. */
  mayDiscard: () => Promise<boolean>
  /**
   * Asks before Escape or Back loses what was typed. If a signature is drawn, nothing is asked here: Escape and Back press the dialog's button for
   * leaving, and that asks.
   */
  mayLeave: typeof mayLeave
}

/** A document to sign. `product_kind`: whether a product invoice is for parts (`product`), for machines (`equipment`) or for promotion (`promo`). */
interface PricedPaper {
  kind?: string
  product_kind?: string | null
  lines: { part_no: string; qty: number; unit_price?: number | null }[]
}

/**
 * Asks before somebody signs for parts without a price, which the store would get for nothing. The manufacturer's parts have none, and promotion is
 * meant as a gift: those need no question. `where`: where the price is missing, such as “on this device”. `remedy`: a sentence that says how a price
 * can still be added.
 */
export async function maySignUnpriced(
  papers: PricedPaper[],
  { where = '', remedy = '' }: { where?: string; remedy?: string } = {},
): Promise<boolean> {
  const partsInvoices = papers.filter(
    ({ kind, product_kind }) => kind === 'product' && (product_kind ?? 'product') === 'product',
  )
  const unpricedLines = partsInvoices.flatMap(({ lines }) =>
    lines.filter(({ qty, unit_price }) => qty > 0 && !unit_price),
  )
  if (!unpricedLines.length) return true
  const [has, it] = unpricedLines.length === 1 ? ['has', 'it'] : ['have', 'them']
  return rnConfirm(
    [
      `${unpricedLines.map(({ part_no }) => part_no).join(', ')} ${has} no price${where && ` ${where}`}.`,
      `Signed like this, the store gets ${it} for nothing.${remedy && ` ${remedy}`}`,
    ].join('\n\n'),
    {
      ok: 'Sign without a price',
      cancel: 'Go back',
      danger: true,
    },
  )
}

/**
 * Asks before a store signs for a payment that is more than what is due: with one wrong key, hundreds become thousands. `amountBox`: where the payment
 * was typed. `hasPaid`: whether the store has paid a part before.
 */
export async function mayOverpay(amountBox: HTMLInputElement, due: number, hasPaid: boolean): Promise<boolean> {
  const amount = toCents(numberIn(amountBox.value) ?? 0)
  if (amount <= due) return true
  const words = `Was ${money(amount)} handed over${hasPaid ? ' now' : ''}?\n\nThat is more than the ${money(due)} that is due.`
  if (await rnConfirm(words, { ok: 'Yes', cancel: 'Correct it', isCostly: true })) return true
  amountBox.select()
  return false
}

/** Wires the pad, the names and the message in a dialog (`root`). `unsignedWords`: the message if nothing is drawn. */
export function signBox(root: HTMLElement, unsignedWords = 'Nothing signed yet.'): SignBox {
  const part = <E extends HTMLElement>(selector: string) => root.querySelector<E>(selector)!
  const pad = rnSignPad(part<HTMLCanvasElement>('.signpad'))
  // `people`: the element that offers the names of the store's people.
  const [signerBox, people, message] = [
    part<HTMLInputElement>('[name=signer-search]'),
    part('[data-signers]'),
    part('.box > .msg'),
  ]
  const wipeButton = part('[data-wipe]')
  wipeButton.addEventListener('click', pad.wipe)
  const isUnsaved = () => root.matches('[open]') && pad.isInked()
  guardUnsavedWork({ isDirty: isUnsaved })

  // Whether a save of this signature got no answer.
  let hadNoAnswer = false
  const mayDiscard = async () =>
    !pad.isInked() ||
    rnConfirm(
      `Discard this signature?\n\n${hadNoAnswer ? 'No answer came, so it may not have been saved. ' : ''}It would have to be drawn again.`,
    )

  return {
    mayDiscard,
    refuse(words, status) {
      hadNoAnswer ||= !status
      tell(message, whyNot('', words, 'Leave this open and press again when the signal is back.'))
    },
    unsaved: () => (isUnsaved() ? pad.image() : null),
    async putBack(drawing, wasSent) {
      hadNoAnswer = wasSent
      if (drawing) await pad.putBack(drawing)
      tell(message, `${drawing ? 'The signature' : 'What you typed here'} is back. It isn’t saved yet.`, 'busy')
    },
    begin(name, roster) {
      hadNoAnswer = false
      pad.wipe()
      signerBox.value = name ?? ''
      tell(message, '')
      people.hidden = !roster
      if (roster) rnSignerChips(people, signerBox, rnSignerNames(roster))
    },
    signer: () => signerBox.value.trim() || null,
    ink(how) {
      tell(message, '')
      if (how === 'pad') {
        if (pad.isInked()) return { signature: pad.image() }
        tell(message, unsignedWords)
        return null
      }
      if (pad.isInked()) {
        tell(message, `There is a signature on the pad. Save it, or press “${wipeButton.textContent}” first.`)
        return null
      }
      if (signerBox.value.trim()) return { signed_on_paper: true }
      tell(message, 'Who signed it? The paper is the evidence — this records who held the pen.')
      signerBox.focus()
      return null
    },
    mayLeave: window => pad.isInked() || mayLeave(window),
  }
}
