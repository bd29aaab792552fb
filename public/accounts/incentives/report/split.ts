// Shares out money: that of the parts department among its people, and what a commission report pays somebody who shouldn't get it among the others
// of the group. Even shares are only proposed. A note says what is left over or too much, and nothing is corrected.
import { tell, whyUnreadIn } from '../../../page/index.ts'
import { money, toCents } from '../../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../../theme/index.ts'
import { noteNewValues, noteUnsaved } from '../draft.ts'
import { redraw, shareKey, spiff, type LoosePayee } from '../state.ts'
import { addPay } from './place.ts'
import { evenShares } from './shares.ts'

const POT_NAMES = ['spiff', 'oem'] as const
export type PotName = (typeof POT_NAMES)[number]

/** Fills the boxes of the parts people with even shares of the money for them. */
export async function splitPartsPot(): Promise<void> {
  const unread = whyUnreadIn('#spiffBody [data-group=parts] .row')
  if (unread) return tell('spiffMsg', unread)
  const people = spiff.PEOPLE.parts
  for (const pot of POT_NAMES) {
    const shares = evenShares(spiff.DMS_POT[pot], people.length)
    for (const [i, { id }] of people.entries()) spiff.COUNTS.set(shareKey(id, pot), shares[i]!.toFixed(2))
  }
  noteUnsaved()
  await redraw('grids')
}

/** Even shares of a payee's money for all people of the payee's group, by their ids. */
function evenSharesOf(payee: LoosePayee): Map<string, Record<PotName, number>> {
  const people = spiff.PEOPLE[payee.group]
  const [ours, oem] = POT_NAMES.map(pot => evenShares(payee[pot], people.length))
  return new Map(people.map(({ id }, i) => [id, { spiff: ours![i]!, oem: oem![i]! }]))
}

/** Opens the form that shares out a payee's money, or puts the open one back to even shares. */
export async function openSplit(payee = spiff.SPLIT?.payee): Promise<void> {
  // What is no number stays in its box when the card is drawn again. So the open form goes first.
  if (spiff.SPLIT) await closeSplit()
  if (payee) spiff.SPLIT = { payee, shares: evenSharesOf(payee) }
  await redraw('card')
}

export async function closeSplit(): Promise<void> {
  spiff.SPLIT = null
  await redraw('card')
}

function leftToGiveNote({ payee, shares }: NonNullable<typeof spiff.SPLIT>): Markup {
  const words = POT_NAMES.flatMap(pot => {
    // What is left of the payee's spiff or OEM money; negative if more was given out.
    const gap = toCents(payee[pot] - [...shares.values()].reduce((sum, share) => sum + share[pot], 0))
    const name = pot === 'oem' ? 'OEM' : 'spiff'
    if (!gap) return []
    return gap > 0 ? `${money(gap)} ${name} still to give out.` : `${money(-gap)} ${name} more than they earned.`
  })
  return words.length
    ? html`<span class="gold">${words.join(' ')}</span>`
    : html`<span class="good">Allocated in full.</span>`
}

/** Notes a share that is typed, and redraws only the note below: the boxes stay, because somebody is typing in one. */
export function typeShare(person: string, pot: PotName, amount: number): void {
  const { SPLIT } = spiff
  if (!SPLIT) return
  SPLIT.shares.set(person, { spiff: 0, oem: 0, ...SPLIT.shares.get(person), [pot]: amount })
  draw($('spSplitNote'), leftToGiveNote(SPLIT))
}

/** The form that shares out a payee's money; false while it isn't open for this payee. */
export function splitEditor(payee: LoosePayee): Markup | false {
  const { SPLIT } = spiff
  if (SPLIT?.payee !== payee) return false
  const potsShown = POT_NAMES.filter(pot => pot === 'spiff' || payee.oem !== 0)
  const shareBox = (person: string, name: string, pot: PotName) =>
    html`<td class="n"><input data-number inputmode="decimal" autocomplete="off" class="num" id="spShare_${person}_${pot}" data-share="${pot}" data-person="${person}"
      value="${(SPLIT.shares.get(person)?.[pot] ?? 0).toFixed(2)}" aria-label="${pot === 'oem' ? 'OEM' : 'Spiff'} for ${name}"></td>`
  return html`<tr class="split"><td colspan="4">
    <p><b>Splitting ${payee.name} — ${money(payee.spiff)} spiff${payee.oem !== 0 && ` and ${money(payee.oem)} ${payee.brand ?? 'OEM'}`}</b></p>
    <table data-nosort>
      <thead><tr><th>To</th>${potsShown.map(pot => html`<th class="n">${pot === 'oem' ? 'OEM' : 'Spiff'}</th>`)}</tr></thead>
      <tbody>${spiff.PEOPLE[payee.group].map(
        ({ id, name }) =>
          html`<tr><td>${name || '(unnamed)'}</td>${potsShown.map(pot => shareBox(id, name, pot))}</tr>`,
      )}</tbody>
    </table>
    <p id="spSplitNote" role="status">${leftToGiveNote(SPLIT)}</p>
    <div class="row">
      <button type="button" class="btn" id="spSplitApply" data-act="giveOut">Give it out</button>
      <button type="button" class="btn" id="spSplitEven" data-act="evenSplit">Split evenly</button>
      <button type="button" class="btn" id="spSplitCancel" data-act="closeSplit">Cancel</button>
    </div></td></tr>`
}

/** Gives out a payee's money as it was shared in the form: each person's share is added to what the commission report pays that person already. */
export async function giveOutShares(): Promise<void> {
  const { SPLIT, DMS_LOOSE } = spiff
  if (!SPLIT || !DMS_LOOSE.includes(SPLIT.payee)) return closeSplit()
  const unread = whyUnreadIn('#spiffBody .split')
  if (unread) return tell('spiffMsg', unread)
  const { payee, shares } = SPLIT
  // The people who get a share.
  const given = spiff.PEOPLE[payee.group].filter(({ id }) => POT_NAMES.some(pot => shares.get(id)?.[pot]))
  for (const person of given) addPay(person, payee.group, { ...shares.get(person.id)!, brand: payee.brand })
  spiff.DMS_LOOSE = DMS_LOOSE.filter(one => one !== payee)
  spiff.SPLIT = null
  await noteNewValues()
  if (given.length) tell('spiffMsg', `Given out across ${counted(given.length, 'person', 'people')}.`, 'ok')
  else tell('spiffMsg', 'Nothing was allocated, so nothing was given out.')
}
