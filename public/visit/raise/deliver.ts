// Asks the rep before an order is submitted to the warehouse. The question says what will be sent.
import { isInked, rnDocTitle, rnPayMethodOf } from '../../session/index.ts'
import { counted, rnConfirm } from '../../theme/index.ts'
import type { PaperInputs } from '../paper/build.ts'
import { isBesideOlder } from '../paper/owed.ts'
import {
  isChangeable,
  isFixed,
  kindOfLine,
  kindsInWords,
  owedOf,
  paperForSaves,
  staysWithRep,
} from '../paper/status.ts'
import { page } from '../state.ts'
import { declined, refuse } from './outcome.ts'

/** Asks the rep whether to submit the order to the warehouse. Throws when the rep declines, and when the call has nothing to submit. */
export async function askToDeliver({ prodBy, st }: PaperInputs): Promise<void> {
  // The lines that order something. Goods that come back are left out.
  const all = page.LINES.filter(({ ordered }) => (ordered ?? 0) > 0)
  // What signed or pulled paper bills isn't sent to the warehouse again. If that is the whole order, the rep is asked about a second delivery of all
  // of it.
  const owed = owedOf(page.LINES, paperForSaves(), true)
  const dueLines = new Set(owed.map(({ line }) => line))
  // The lines of which a driver still has to bring something, or of which something is still to be requested as a special order.
  const stillDue = all.filter(line => dueLines.has(line))
  // The lines that are still due or, for a second delivery, all. Special orders that are only to be requested are among them.
  const orders = stillDue.length ? stillDue : all
  // How many lines have goods coming back.
  const returnedLines = page.LINES.filter(({ ordered }) => (ordered ?? 0) < 0).length
  if (!orders.length) {
    throw refuse(
      returnedLines
        ? 'Only returns are on this call — nothing for the warehouse to deliver. Invoice raises the credit memo.'
        : 'Nothing was ordered on this call, so there is nothing to submit.',
    )
  }
  // Documents that the store has signed, but whose last step, Submit, is still to come.
  const signed = page.PAPER.filter(doc => doc.status === 'draft' && doc.kind !== 'credit' && isInked(doc))
  if (!stillDue.length && signed.length) {
    throw refuse(
      `${signed.map(rnDocTitle).join(' and ')} ${signed.length > 1 ? 'are' : 'is'} signed already, so nothing goes to the warehouse. ` +
        'Submit it on its own page, or clear the signature there first.',
    )
  }
  // The order is nothing but special orders that are on their way or on the rep's van. The rep isn't asked: the message afterwards says what happens
  // to them.
  if (!stillDue.length && !page.PAPER.length) return
  // The documents that can still change, and those of them that go to the warehouse.
  const unfinished = page.PAPER.filter(doc => isChangeable(doc) && doc.kind !== 'credit')
  const toSend = unfinished.filter(doc => !staysWithRep(doc))
  if (!stillDue.length && unfinished.length && !toSend.length) {
    throw refuse(
      `${unfinished.map(rnDocTitle).join(' and ')} ${unfinished.length > 1 ? 'bill' : 'bills'} parts that are on your van, so nothing goes to the warehouse. Have it signed here instead.`,
    )
  }
  const fixed = orders === stillDue ? all.filter(line => !dueLines.has(line) && isFixed(line)) : []
  const fixedWords =
    fixed.length > 0 &&
    `The ${kindsInWords(fixed.map(kindOfLine))} lines are on a document that can no longer change, so they stay as they are.`
  // The lines that the delivery brings. Special orders that are still to be requested are no part of it.
  const going =
    orders === stillDue ? stillDue.filter(line => owed.some(one => one.line === line && !one.isToRequest)) : orders
  if (!going.length && !toSend.length) return
  // How many of the delivery's lines are OEM parts and how many aren't, and which kinds of documents they need.
  const oem = going.filter(({ product_id }) => prodBy.get(product_id ?? '')?.oem).length
  const product = going.length - oem
  const wanted = [oem && 'oem', product && 'product'].filter(Boolean)
  const payWords =
    product > 0 &&
    rnPayMethodOf(st) !== 'net30' &&
    'The driver takes no payment. Collect it yourself, and enter it on the check-in sheet, under ROAs/Checks.'
  if (wanted.every(kind => toSend.some(doc => doc.kind === kind))) {
    const isDraft = toSend.some(({ status }) => status === 'draft')
    const isAgreed = await rnConfirm(
      [
        isDraft
          ? 'Send the paper already raised on this call to the warehouse?'
          : 'Update the paper already raised on this call?',
        isDraft && payWords,
        toSend.map(doc => `  ${rnDocTitle(doc)} — ${doc.status}`).join('\n'),
        `${toSend.some(doc => !isBesideOlder(doc, page.PAPER)) ? 'What the sheet says now is written onto it' : 'It stays as it was raised'}, ${isDraft ? 'it goes to the warehouse to be pulled, ' : ''}and you are taken to it.`,
        fixedWords,
      ]
        .filter(Boolean)
        .join('\n\n'),
    )
    if (isAgreed) return
    throw declined()
  }
  const isTwo = oem > 0 && product > 0
  const isAgreed = await rnConfirm(
    [
      `Submit ${counted(going.length, 'line')} for delivery?`,
      payWords,
      isTwo
        ? `This raises TWO documents — an invoice for ${counted(product, 'line')} and an OEM slip for ${oem} and hands them to the warehouse.`
        : 'This raises a document and hands it to the warehouse.',
      fixedWords,
      returnedLines &&
        `The ${counted(returnedLines, 'line')} coming back ${returnedLines > 1 ? 'go' : 'goes'} on a CREDIT MEMO raised as a draft for you to sign — nothing for the warehouse.`,
      `The lines can still be changed here until somebody else pulls them; after that, changing anything means voiding ${
        isTwo ? 'BOTH documents and raising them again' : 'the document and raising it again'
      }.`,
    ]
      .filter(Boolean)
      .join('\n\n'),
    { ok: 'Yes' },
  )
  if (!isAgreed) throw declined()
}
