// What a full van carries of each part. Blank is no level, and 0 is one: carry none.
import { isHeard, saveRows, standsNow } from '../../data/index.ts'
import { client, grid, numberIn, pressed, refusal, removal } from '../../page/index.ts'
import { $, counted, element, html, rnConfirm } from '../../theme/index.ts'
import { tidy } from '../figures.ts'
import { canonOf, keyOf } from '../parts.ts'
import { page } from '../state.ts'
import { renderHand } from './list.ts'
import { readHand } from './read.ts'

/** After the line that says what the list is. */
function say(words: string, isGood: boolean): void {
  $('handSub').querySelector('.said')?.remove()
  $('handSub').append(' ', element(html`<span class="said msg${isGood && ' ok'}">${words}</span>`))
}

/** The list may have been drawn anew while a level was written, with the one before. */
function showLevel(typed: HTMLInputElement, part: string): void {
  const box = typed.isConnected
    ? null
    : $('handRows').querySelector<HTMLInputElement>(`[data-part="${CSS.escape(part)}"] [data-level]`)
  if (box && box !== document.activeElement) box.value = tidy(page.PAR.get(keyOf(part))?.par)
}

const table = () => client.from('rn_van_par')
const rowFor = (part_no: string, par: number) => ({
  distributor_id: page.LOC!.distributor_id,
  location_id: page.LOC!.id,
  part_no,
  par,
  updated_by: page.ME!.id!,
  updated_at: new Date().toISOString(),
})

/** Parts whose level was sent without an answer: whatever the page knows, they may have one. */
const unsure = new Set<string>()

async function clear(part: string): Promise<void> {
  const level = page.PAR.get(keyOf(part))
  if (!level && !unsure.has(part)) return
  const its = level ? { id: level.id } : { location_id: page.LOC!.id, part_no: part }
  const why = await removal(await table().delete().match(its).select('id'), 1, () => table().select('id').match(its))
  if (why) return say(`Could not clear the stock level: ${why}`, false)
  unsure.delete(part)
  page.PAR.delete(keyOf(part))
  say(`No stock level on ${part} now.`, true)
}

async function write(part: string, par: number): Promise<void> {
  const { distributor_id, id: location_id } = page.LOC!
  const row = {
    key: { location_id, part_no: part },
    now: { par },
    known: { par: page.PAR.get(keyOf(part))?.par },
    along: { updated_by: page.ME!.id! },
    rest: { distributor_id },
  }
  const answer = await saveRows(client, 'rn_van_par', [row], (_, stands) => standsNow('it', stands))
  if (!isHeard(answer)) unsure.add(part)
  const why = refusal(answer, 0)
  if (why) return say(`Could not save the stock level: ${why}`, false)
  unsure.delete(part)
  for (const level of answer.data!) page.PAR.set(keyOf(part), level)
  say(`Stock level for ${part} is ${tidy(par)}.`, true)
}

/** The last write of each part. The next one waits for it: of two on a weak line the later one may arrive first. */
const writing = new Map<string, Promise<void>>()

function typed(box: HTMLInputElement): void {
  const part = canonOf(box.closest<HTMLElement>('[data-part]')!.dataset.part!)
  const par = numberIn(box.value)
  if ((par === null && !box.validity.badInput) || (par !== null && par >= 0)) {
    const save = async () => {
      await (par === null ? clear(part) : write(part, par))
      showLevel(box, part)
    }
    const before = writing.get(part)
    writing.set(part, before ? before.then(save, save) : save())
    return
  }
  box.value = tidy(page.PAR.get(keyOf(part))?.par)
  say('A stock level is a number, 0 or more.', false)
}

async function setAll(): Promise<void> {
  await Promise.all(writing.values())
  // Levels are set from what is on board now, not from what was.
  const why = await readHand()
  if (why) return say(`Could not read the stock: ${why}`, false)
  const aboard = page.HAND.filter(({ on_hand }) => on_hand > 0)
  if (!aboard.length) return
  const had = aboard.filter(({ part_no }) => page.PAR.has(keyOf(part_no))).length
  const goes = await rnConfirm(
    [
      'Set the stock levels from what is on board?',
      `${counted(aboard.length, 'part')} with stock: each one's stock level becomes today's on-hand quantity${
        had ? `, replacing the ${counted(had, 'stock level')} already set on them` : ''
      }. Parts at zero are left as they are.`,
      'Restock on the load ticket then brings the van back to these numbers.',
    ].join('\n\n'),
    { ok: 'Set the stock levels', costs: had > 0 },
  )
  if (!goes) return
  const answer = await table()
    .upsert(
      aboard.map(({ part_no, on_hand }) => rowFor(part_no, on_hand)),
      { onConflict: 'location_id,part_no' },
    )
    .select('id, part_no, par')
  const problem = refusal(answer, aboard.length)
  for (const level of answer.data ?? []) page.PAR.set(keyOf(level.part_no), level)
  renderHand()
  if (problem) say(`Could not set the stock levels: ${problem}`, false)
  else say(`Stock level set on ${counted(answer.data!.length, 'part')} from what is on board.`, true)
}

export function wireLevels(): void {
  grid($('handRows'), { left: typed })
  $('setLevels').addEventListener('click', () => void pressed('setLevels', null, setAll))
}
