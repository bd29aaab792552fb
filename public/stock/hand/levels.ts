// Stock levels: how many of each part a full van carries. A blank box means that no level is set, 0 that the van carries none.
import {
  noAnswer,
  saveRows,
  sayValueNow,
  SEE_LATER,
  tellsOutcome,
  TYPE_AGAIN,
  whyNot,
  type SayValue,
} from '../../data/index.ts'
import { client, isUnread, refusal, tell, wireGridKeys, withButtonOff } from '../../page/index.ts'
import { numberIn } from '../../session/index.ts'
import { $, counted, rnConfirm } from '../../theme/index.ts'
import { tidy } from '../figures.ts'
import { canonOf, keyOf } from '../parts.ts'
import { page, whenChanged } from '../state.ts'
import { catchUp, renderHand, SAVING } from './list.ts'
import { outdateHand, readHand, readHandLater } from './read.ts'

const UNREAD_WORDS = 'Could not read the stock'

const say = (words: string, isGood: boolean): void => tell('levelMsg', words, isGood ? 'ok' : 'bad')

/** Shows a part's stock level in its box. The list may have been redrawn with the old one while the new one was being saved. */
function showLevel(typed: HTMLInputElement, part: string): void {
  const box = typed.isConnected
    ? typed
    : $('handRows').querySelector<HTMLInputElement>(`[data-part="${CSS.escape(part)}"] [data-level]`)
  if (box && box !== document.activeElement) box.value = tidy(page.PAR.get(keyOf(part))?.par)
}

/** A part's stock level, as a row for `saveRows`. Null removes the stock level. */
function rowFor(part_no: string, par: number | null) {
  const { distributor_id, id: location_id } = page.LOC!
  const level = page.PAR.get(keyOf(part_no))
  return {
    key: { location_id, part_no },
    now: par === null ? null : { par },
    known: level ? { par: level.par } : null,
    along: { updated_by: page.ME!.id! },
    rest: { distributor_id },
  }
}

/** What a person reads if somebody else has set another stock level. */
const sayValue: SayValue = (_, stands, { part_no }) => sayValueNow(`the stock level for ${String(part_no)}`, stands)

/** Stock levels as they were typed, by normalized part number. Null removes the level. */
type TypedLevels = Map<string, { part: string; par: number | null }>
/** The message when the save of a stock level got no answer. */
const UNHEARD = noAnswer(SEE_LATER)
/** The stock levels whose save got no answer. */
const unanswered: TypedLevels = new Map()
/** The stock levels whose save got no answer, and that were not on file when the page read them again. The page names them until they are saved. */
const unsaved: TypedLevels = new Map()

/** Names the stock levels that were not saved, with their figures. */
function sayUnsaved(): void {
  const figures = [...unsaved.values()].map(({ part, par }) => `${part} (${par === null ? 'none' : tidy(par)})`)
  tell('unsavedLevels', figures.length ? `Not saved, because there was no signal: ${figures.join(', ')}.` : '')
}

/** Runs when the stock levels have been read: finds out which of those without an answer are not on file. */
function lookForUnanswered(): void {
  const said = $('levelMsg').textContent
  if (said === UNHEARD || said.startsWith(UNREAD_WORDS)) tell('levelMsg', '')
  for (const [key, level] of unanswered) unsaved.set(key, level)
  unanswered.clear()
  for (const [key, { par }] of unsaved) if (tidy(page.PAR.get(key)?.par) === tidy(par)) unsaved.delete(key)
  sayUnsaved()
}

/** Saves a stock level. Answers whether somebody else has set another one meanwhile: then nothing is saved. */
async function writeLevel(part: string, par: number | null): Promise<boolean> {
  const answer = await saveRows(client, 'rn_van_par', [rowFor(part, par)], sayValue, TYPE_AGAIN)
  // Stock levels are saved without a Save button. So if somebody else has set another one first, the box shows theirs, and the rep can type over it.
  if (answer.others) noteLevel(part, answer.others[0]!.stands as number | null)
  const why = refusal(answer, 0)
  if (!answer.status) {
    // The level may have been saved all the same. A reading that is under way may be older than that, so it is repeated.
    unanswered.set(keyOf(part), { part, par })
    outdateHand()
    readHandLater()
    say(UNHEARD, false)
  } else if (why) say(`Could not save the stock level: ${why}`, false)
  else {
    noteSaved(part, par)
    say(par === null ? `No stock level on ${part} now.` : `Stock level for ${part} is ${tidy(par)}.`, true)
  }
  return !!answer.others
}

/** Puts a stock level that is on file now into the page's record. */
function noteLevel(part_no: string, par: number | null | undefined): void {
  outdateHand()
  if (par === null || par === undefined) page.PAR.delete(keyOf(part_no))
  else page.PAR.set(keyOf(part_no), { part_no, par })
}

/** Notes that a stock level was saved. */
function noteSaved(part: string, par: number | null): void {
  noteLevel(part, par)
  for (const levels of [unanswered, unsaved]) levels.delete(keyOf(part))
  sayUnsaved()
}

/**
 * The last save of each part's stock level. The next save waits for it, because over a weak connection the later of two requests may arrive first.
 */
const lastWrites = new Map<string, Promise<void>>()

function saveTyped(box: HTMLInputElement): void {
  const part = canonOf(box.closest<HTMLElement>('[data-part]')!.dataset.part!)
  const par = numberIn(box.value)
  if (!isUnread(box)) {
    const text = box.value
    SAVING.set(keyOf(part), text)
    const save = async () => {
      const isSetByOthers = await writeLevel(part, par)
      // If another level was typed into the box during this save, it stays in `SAVING` until it is saved, too.
      if (SAVING.get(keyOf(part)) === text) SAVING.delete(keyOf(part))
      if (isSetByOthers || !box.isConnected) showLevel(box, part)
    }
    const before = lastWrites.get(part)
    lastWrites.set(part, before ? before.then(save, save) : save())
    return
  }
  box.value = tidy(page.PAR.get(keyOf(part))?.par)
  say('A stock level is a number, 0 or more.', false)
}

async function setLevelsFromStock(): Promise<void> {
  await Promise.all(lastWrites.values())
  // The stock is read again first, because the levels are set to what is on board now.
  const why = await readHand()
  if (why) return say(`${UNREAD_WORDS}: ${why}`, false)
  const aboard = page.HAND.filter(({ on_hand }) => on_hand > 0)
  if (!aboard.length) return
  const alreadySet = aboard.filter(({ part_no }) => page.PAR.has(keyOf(part_no))).length
  const isAgreed = await rnConfirm(
    [
      'Set the stock levels from what is on board?',
      `${counted(aboard.length, 'part')} with stock: each one's stock level becomes today's on-hand quantity${
        alreadySet ? `, replacing the ${counted(alreadySet, 'stock level')} already set on them` : ''
      }. Parts at zero are left as they are.`,
      'Restock on the load ticket then brings the van back to these numbers.',
    ].join('\n\n'),
    { ok: 'Set the stock levels', isCostly: alreadySet > 0 },
  )
  if (!isAgreed) return
  const rows = aboard.map(({ part_no, on_hand }) => rowFor(part_no, on_hand))
  const answer = await saveRows(client, 'rn_van_par', rows, sayValue, 'Press again to set yours.')
  const problem = refusal(answer, 0)
  if (problem === null) for (const { part_no, on_hand } of aboard) noteSaved(part_no, on_hand)
  // Without an answer the levels may have been saved all the same: the list is read again once there is signal.
  if (!tellsOutcome(answer)) readHandLater()
  renderHand()
  if (problem) say(whyNot('Could not set the stock levels', problem, SEE_LATER), false)
  else say(`Stock level set on ${counted(aboard.length, 'part')} from what is on board.`, true)
}

export function wireLevels(): void {
  const rows = $('handRows')
  whenChanged(['levels'], lookForUnanswered)
  wireGridKeys(rows, { onBoxDone: saveTyped })
  // Runs after `saveTyped`, so that the redrawn list shows what was typed. While somebody goes on to the next box, the list isn't redrawn.
  rows.addEventListener('focusout', ({ relatedTarget }) => {
    if (!rows.contains(relatedTarget as Node | null)) catchUp()
  })
  $('setLevels').addEventListener('click', () => void withButtonOff('setLevels', null, setLevelsFromStock))
}
