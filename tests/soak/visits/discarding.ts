// Calls and held work are thrown away.
import { answer, clicked, done, hush, press, type Sight } from '../hands.ts'
import { forgetEverywhere, leave } from './drafts.ts'
import { isPar, isTyped, settle, sheetsOf, type Play, type Store, type Tab } from './play.ts'
import { findCalls, standing } from './standing.ts'

/** The rep cancels the call on the screen. If anything of it is saved, the page asks what shall happen with that. */
export async function cancel(play: Play, tab: Tab): Promise<void> {
  const { page } = tab
  const { store, typed, visit } = tab.sheet!
  await hush(page)
  await press(page, '#cancelVisit')
  const { question, answers, confirms, view, sheet: words } = await done(page, 'sheetMsg pick')
  play.log.push(`${tab.name} cancels ${store.name}: ${question} “${words}”`)
  if (view !== 'pick' && !question && !confirms) return
  if (confirms) await press(page, '#rnConfYes')
  if (question) {
    const choice = play.oneOf(answers.filter(staysHere))
    play.log.push(`  ${choice}`)
    await choose(play, tab, store, choice)
    if (choice === 'Go back') return
    if (choice.startsWith('Leave')) {
      await page.locator('#v-pick.on').waitFor()
      return leave(play, tab)
    }
    const { sheet, list } = await done(page, 'sheetMsg pickMsg')
    play.log.push(`  “${sheet}${list}”`)
    // The play may not know the call: all that stands on it may have come from another tab.
    const cancelled = visit ?? play.deleted
    if (!list.includes('Discarded the visit')) return perhapsDiscarded(play, cancelled, store)
    if (cancelled) await discarded(play, cancelled, store)
  }
  await page.locator('#v-pick.on').waitFor()
  for (const text of typed.values()) if (isTyped(play, text)) settle(play, text, 'gone', 'discarded')
  tab.sheet = null
}

/** Whether an answer leaves the rep on this page. "Open the …" leads to the one for documents. */
const staysHere = (words: string) => !words.startsWith('Open the')

/** Answers the question about a call that is to be cancelled. */
async function choose(play: Play, { page }: Tab, store: Store, choice: string): Promise<void> {
  play.deleted = null
  await findCalls(play, store)
  await answer(page, choice)
}

/** The rep cancels the first of the open calls on the list. */
export async function cancelOnList(play: Play, tab: Tab): Promise<void> {
  const { page } = tab
  const button = page.locator('#openList [data-cancel]').first()
  if (!(await button.count())) return
  const visit = (await button.getAttribute('data-cancel'))!
  const account = await button.getAttribute('data-account')
  const store = play.round.stores.find(({ id }) => id === account)!
  await hush(page)
  // Another device may have ended the call by now.
  if (!(await clicked(button))) return
  // Any other message is about held work that has been sent meanwhile.
  await page.waitForFunction(
    () =>
      document.querySelector('#mAsk.on') ||
      document.getElementById('pickMsg')!.textContent.startsWith('Could not read'),
    null,
    { polling: 10 },
  )
  const { question, answers } = await done(page)
  if (!question) return
  const choice = play.oneOf(answers.filter(staysHere))
  play.log.push(`${tab.name} cancels call ${visit} on the list: ${choice}`)
  await choose(play, tab, store, choice)
  if (!choice.startsWith('Discard')) return
  const { list } = await done(page, 'pickMsg')
  play.log.push(`  “${list}” ${play.deleted}`)
  if (list.includes('Discarded the visit')) await discarded(play, visit, store)
  else perhapsDiscarded(play, visit, store)
}

/**
 * Waits until the page says or asks something after the press on Send, or the work is gone: the page may have sent it by itself a moment before, and
 * then says nothing.
 */
async function sent(page: Tab['page'], id: string): Promise<Sight> {
  await page.waitForFunction(
    async job =>
      !!document.querySelector('#mAsk.on, #rnConfirm[open], #heldMsg:not(:empty), #pickMsg:not(:empty)') ||
      !(await window.rnOutbox!.get(job)),
    id,
    { timeout: 60_000 },
  )
  return done(page)
}

/** The rep sends or discards one piece of the work that is held on the device. */
export async function tidyHeld(play: Play, tab: Tab): Promise<void> {
  const { page } = tab
  await hush(page)
  const jobs = await page.evaluate(async () =>
    (await window.rnOutbox!.all()).map(({ id, kind, label }) => ({
      id,
      kind,
      visit: label.visit_id,
      account: label.account,
    })),
  )
  if (!jobs.length) return
  const job = play.oneOf(jobs)
  const isDiscard = play.chance(0.4) && job.kind === 'visit-save'
  const button = page.locator(`#heldList [data-${isDiscard ? 'discard' : 'send'}="${job.id}"]`)
  if (!(await button.count())) return
  play.log.push(`${tab.name} ${isDiscard ? 'discards' : 'sends'} the count held for ${job.account}`)
  const store = play.round.stores.find(({ name }) => name === job.account)!
  if (isDiscard) await findCalls(play, store)
  // The page may be sending the work by itself at this moment, and the button is gone.
  if (!(await clicked(button))) return
  if (!isDiscard) {
    if (!(await sent(page, job.id)).confirms) return
    // The page asks first if another tab is at work on the store.
    await press(page, '#rnConfYes')
    await sent(page, job.id)
    return
  }
  const hasPaper = await page.evaluate(
    async visit =>
      (await window.rnOutbox!.all()).some(({ kind, label }) => kind === 'invoice' && label.visit_id === visit),
    job.visit,
  )
  // The page asks about held documents of the call first, and then about the count.
  if (hasPaper) await press(page, '#rnConfYes')
  await press(page, '#rnConfYes')
  await page.waitForFunction(async id => !(await window.rnOutbox!.get(id)), job.id)
  await discarded(play, job.visit, store)
  for (const sheet of sheetsOf(play, store)) if (sheet.device === tab.device) sheet.isDiscarded = true
  // The count may have been on its way to the database when it was discarded.
  for (const entry of play.entries.values())
    if (entry.visit === job.visit && entry.why === 'discarded') entry.fate = 'either'
}

/** The rep was told that a call is discarded, or what the device held of it. What the database had before that stands again. */
async function discarded(play: Play, visit: string, store: Store): Promise<void> {
  forgetPaper(play, visit)
  // A draft goes with its call, even while a tab still shows it.
  for (const { sheet } of play.tabs)
    if (sheet?.visit === visit) Object.assign(sheet, { visit: null, sharesDraft: true })
  forgetEverywhere(play, store, 'its call was discarded')
  for (const shelf of play.shelves.keys()) if (shelf.startsWith(store.id)) play.shelves.set(shelf, 'either')
  const all = await standing(play)
  for (const entry of play.entries.values()) {
    const isLevel = isPar(entry.box) && entry.store === store.id
    if (entry.visit !== visit && !isLevel) continue
    if (entry.fate === 'gone' && all.has(entry.text))
      settle(play, entry.text, 'either', 'stands again, until another device sends')
    // Also what was gone before: another device may still show it, and save it again.
    else if (['saved', 'gone'].includes(entry.fate) && !all.has(entry.text))
      settle(play, entry.text, 'gone', 'discarded')
  }
}

/** A call could not be discarded, or the answer was lost. */
function perhapsDiscarded(play: Play, visit: string | null, store: Store): void {
  forgetPaper(play, visit)
  forgetEverywhere(play, store, 'its call was perhaps discarded')
  for (const entry of play.entries.values())
    if (entry.fate === 'saved' && entry.visit === visit && !isPar(entry.box))
      settle(play, entry.text, 'either', 'perhaps discarded')
}

/** The documents of a call go with it, or may have. */
function forgetPaper({ papers }: Play, visit: string | null): void {
  for (const [id, paper] of papers) if (paper.visit === visit) papers.delete(id)
}
