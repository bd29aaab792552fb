// The button "Apply" adds the people who were paid and whom the stores lack, and fills in what is blank about the others.
import { guardUnsavedWork, refocus, tell } from '../../page/index.ts'
import { $, html } from '../../theme/index.ts'
import { readTerritory, useTerritory } from '../load.ts'
import { changed, page } from '../state.ts'
import { addPeople } from './add.ts'
import { fillIn } from './fill.ts'
import type { PlanEntry } from './plan.ts'
import { ticked } from './table.ts'

/** How far the import has got. */
interface Written {
  /** The ids of the people who were sent to the database to be added. */
  added: string[]
  /** How many people had their blanks filled in. */
  filled: number
  /** How many people the signed-in person may not change. */
  refused: number
}

/**
 * Ticks again what the rep had ticked before the stores were read anew. Somebody whose blanks were to be filled in, and who would now be added, is
 * left out: a colleague has taken them off the store's list.
 */
function tickAgain(tickedBefore: Map<string, PlanEntry>): void {
  for (const entry of page.PLAN) {
    const before = tickedBefore.get(entry.key)
    entry.on = !!before && (entry.act === 'fill' || (entry.act === 'add' && before.act === 'add'))
    entry.kind = before?.kind ?? entry.kind
  }
  void changed('plan')
}

/** Adds people, and fills in blanks of others. Answers null, or, if an error has stopped it, how far it got and why. */
async function writeAll(adds: PlanEntry[], fills: PlanEntry[], written: Written): Promise<string | null> {
  const progress = (words: string, done: number, all: number) => tell('applyMsg', `${words}… ${done} of ${all}`, 'busy')
  try {
    if (adds.length) progress('Adding people', 0, adds.length)
    await addPeople(adds, ids => {
      written.added.push(...ids)
      progress('Adding people', written.added.length, adds.length)
    })
  } catch (error) {
    return `after ${written.added.length} added: ${(error as Error).message}`
  }
  try {
    for (const [done, entry] of fills.entries()) {
      progress('Filling in', done, fills.length)
      written[(await fillIn(entry, entry.personOnFile!)) ? 'filled' : 'refused'] += 1
    }
  } catch (error) {
    return `after ${written.added.length} added and ${written.filled} filled in: ${(error as Error).message}`
  }
  return null
}

async function apply(): Promise<void> {
  const territoryId = page.TERR!
  // The entries that the rep has ticked, by their keys.
  const tickedBefore = new Map([...ticked('add'), ...ticked('fill')].map(entry => [entry.key, entry]))
  tell('applyMsg', 'Checking the accounts again…', 'busy')
  // The stores and their people, as they are just before the import writes.
  const before = await readTerritory(territoryId)
  if ('why' in before) return tell('applyMsg', before.why)
  useTerritory(before)
  tickAgain(tickedBefore)
  const [adds, fills] = [ticked('add'), ticked('fill')]
  if (!adds.length && !fills.length) return tell('applyMsg', 'Nothing left to change.', 'ok')

  const written: Written = { added: [], filled: 0, refused: 0 }
  const whyStopped = await writeAll(adds, fills, written)
  const after = await readTerritory(territoryId)
  if (!('why' in after)) useTerritory(after)
  if (whyStopped)
    tell(
      'applyMsg',
      `Stopped ${whyStopped}. Nothing already saved is undone; open this page again to see where it stands.`,
    )
  else if ('why' in after) tell('applyMsg', `Everything was sent, but could not be checked. ${after.why}`)
  else sayDone(adds, written)
}

/** Says what was done. A new plan, made from what the stores have on file now, tells whether anybody is missing. */
function sayDone(adds: PlanEntry[], { added, filled, refused }: Written): void {
  const idsOnFile = new Set(page.ROSTER.map(({ id }) => id))
  const addedOnFile = added.filter(id => idsOnFile.has(id)).length
  // The keys of the entries for people who were to be added.
  const wanted = new Set(adds.map(({ key }) => key))
  const stillToAdd = page.PLAN.filter(({ act, key }) => act === 'add' && wanted.has(key)).length
  const badNote = (n: number, words: string) => n > 0 && html` <span class="bad">${n} ${words}</span>`
  tell(
    'applyMsg',
    html`Added <b>${addedOnFile}</b> ${addedOnFile === 1 ? 'person' : 'people'} and filled in <b>${filled}</b>.${badNote(
      refused,
      'could not be changed from this login.',
    )}${badNote(added.length - addedOnFile, 'were not added.')} Read back from the accounts: ${
      stillToAdd ? html`<span class="gold">${stillToAdd} still to add</span>` : 'everyone chosen is on their account'
    }.`,
    'ok',
  )
}

export function wireApply(): void {
  const choices = $<HTMLFieldSetElement>('choices')
  // While the import writes, the page asks before somebody leaves: otherwise, only some of the people might be added.
  guardUnsavedWork({ isDirty: () => choices.disabled && !!page.PLAN.length })
  $('apply').addEventListener('click', () => {
    choices.disabled = true
    void apply().finally(() => {
      choices.disabled = false
      refocus($('apply'))
    })
  })
}
