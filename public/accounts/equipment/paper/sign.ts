// Signing an agreement or a receipt, and taking a signature off again.
import { rnTrueNow, whyNot } from '../../../data/index.ts'
import { client, signBox, tell, withDialogLocked, type SignBox } from '../../../page/index.ts'
import { closeModal, money, openModal, sum } from '../../../session/index.ts'
import { $, counted, html } from '../../../theme/index.ts'
import { confirmRemove } from '../../remove.ts'
import { eqSay, readRegister } from '../acts.ts'
import { takeRegister, type Machine, type Register } from '../state.ts'
import {
  isInked,
  machinesOn,
  onScreen,
  papersOf,
  replacePaper,
  seenOf,
  showPaper,
  tableOf,
  type MachinePaper,
  type PaperKind,
} from './sheet.ts'

/** What is being signed: the agreement or receipt that was on screen when the window for signatures opened, with its machines as they were then. */
interface Signing {
  kind: PaperKind
  paper: MachinePaper
  /** The machines as they were on the screen (`seenOf`). If the database has other figures by now, it refuses the signature. */
  seenMachines: Partial<Machine>[]
  /** When Save was first pressed. If the answer was lost and Save is pressed again, the database recognizes the signature by this time. */
  at?: string
}

/** What is being signed just now; null while the window for signatures is closed. */
let AGR_SIGNING: Signing | null = null
/** The pad in the dialog, with the box for the signer's name. */
let box: SignBox

const paperNames = { agreement: 'Agreement', return: 'Receipt' }
const say = (words: string, tone?: 'busy') => tell('agrSignMsg', words, tone)

/** Opens the window for signatures, for receipts as well as for agreements. */
function openAgreementSign(): void {
  const { AGR_SHOWING: paper, AGR_KIND: kind } = onScreen
  if (!paper) return
  const machines = machinesOn(kind, paper)
  AGR_SIGNING = { kind, paper, seenMachines: machines.map(machine => seenOf(machine, kind)) }
  box.begin(paper.signed_name)
  $<HTMLInputElement>('agrSignTitle').value = paper.signed_title ?? ''
  const what =
    kind === 'agreement'
      ? `${money(sum(machines.map(({ cost }) => cost)))} of equipment.`
      : `${counted(machines.length, 'machine')} collected.`
  $('agrSignWho').textContent = `${paper.bill_to_name || 'This account'} — ${what}`
  openModal('mAgrSign', undefined, box.mayLeave)
}

function closeSigning(): void {
  closeModal('mAgrSign')
  AGR_SIGNING = null
}

/** Saves the signature. Returns why that failed, or null. */
async function saveSignature(signing: Signing, ink: object): Promise<string | null> {
  const EXPIRED = 'Your sign-in has expired. Sign out and back in, then sign again — nothing was saved.'
  if (!(await client.auth.getSession()).data.session) return EXPIRED
  const { paper, seenMachines, kind } = signing
  // `data`: whether the signature was taken, and the store's machines, agreements and receipts as they are now.
  const { data, error } = await client.rpc('rn_equipment_sign', {
    p_paper: paper.id,
    p_seen: seenMachines as never,
    p_ink: {
      ...ink,
      signed_name: box.signer(),
      signed_title: $<HTMLInputElement>('agrSignTitle').value.trim() || null,
      signed_at: (signing.at ??= new Date(rnTrueNow()).toISOString()),
    },
  })
  if (error) return whyNot('Could not save', error.message)
  if (!data)
    return 'Could not save: this login can no longer see the document. Sign out and back in, then try again — nothing was saved.'
  // `signed` is false if the machines have changed since they were shown. Then nothing was saved.
  const { signed, ...register } = data as unknown as Register & { signed: boolean }
  await takeRegister(paper.account_id, register)
  closeSigning()
  const paperNow = papersOf(kind).find(({ id }) => id === paper.id)!
  const changedWords = 'This has changed since it was opened. Read it again before anybody signs — nothing was saved.'
  await showPaper(kind, paperNow, signed ? `${paperNames[kind]} signed.` : '')
  if (signed) eqSay(`${paperNames[kind]} signed.`, 'ok')
  else tell('paperMsg', changedWords)
  return null
}

/** Saves the signature of an agreement or a receipt. `how`: drawn on the pad, or written on a printed sheet. */
async function saveAgreementSigned(how: 'pad' | 'paper'): Promise<void> {
  const signing = AGR_SIGNING
  if (!signing) return
  // While a signature is on the pad, `ink` refuses to record one on paper, which would lose the drawing.
  const ink = how === 'pad' || box.unsaved() ? box.ink(how) : { signed_on_paper: true }
  if (!ink) return
  if (!box.signer()) {
    say('Who signed it? The scribble rarely reads — this is the name that prints under it.')
    return $('agrSignName').focus()
  }
  say('Saving…', 'busy')
  const why = await withDialogLocked('mAgrSign', () => saveSignature(signing, ink))
  if (why !== null) say(why)
}

/** Asks before the signature is taken off an agreement or a receipt. */
function clearAgreementSign(): void {
  const { AGR_KIND: kind, AGR_SHOWING: paper } = onScreen
  if (!paper) return
  confirmRemove(
    `The signature on this ${kind === 'return' ? 'receipt' : 'agreement'}`,
    '',
    () => clearSignature(kind, paper),
    html`The ${kind === 'return' ? 'receipt' : 'agreement'} stays on file and goes back to unsigned, and the clearing is recorded permanently. Whoever signed it will have to sign again.`,
    'will be cleared.',
    'Clear this signature?',
  )
}

/** Takes off the signature that is on the screen. One that was given since then stays. */
async function clearSignature(kind: PaperKind, paper: MachinePaper): Promise<void> {
  // oxlint-disable-next-line fieldhand/one-way -- clears the signature that was shown, and no other
  const query = tableOf(kind)
    .update({ signature: null, signed_on_paper: false, updated_at: new Date().toISOString() })
    .eq('id', paper.id)
    .eq('signature_clears', paper.signature_clears)
  const { data, error, status } = await query.select().maybeSingle()
  if (data) {
    await replacePaper(kind, data)
    return showPaper(kind, data)
  }
  if (error && status) return tell('paperMsg', `Could not clear it: ${error.message}`)
  // The signature may have been taken off already, and only the answer was lost.
  const now = await readRegister(paper.account_id)
  if (!now.data)
    return tell(
      'paperMsg',
      `Whether it was cleared is not known yet: ${now.error?.message}. Look again when you are back in signal.`,
    )
  await takeRegister(paper.account_id, now.data)
  const paperNow = papersOf(kind).find(({ id }) => id === paper.id)
  if (paperNow) await showPaper(kind, paperNow)
  if (!paperNow || isInked(paperNow)) tell('paperMsg', 'Could not clear it: this has changed since you opened it.')
}

export function wireSigning(): void {
  box = signBox($('mAgrSign'))
  $('paperSign').addEventListener('click', openAgreementSign)
  $('paperClear').addEventListener('click', clearAgreementSign)
  $('agrSignCancel').addEventListener('click', () => void box.mayDiscard().then(yes => yes && closeSigning()))
  $('agrSignPaper').addEventListener('click', () => void saveAgreementSigned('paper'))
  $('agrSignSave').addEventListener('click', () => void saveAgreementSigned('pad'))
}
