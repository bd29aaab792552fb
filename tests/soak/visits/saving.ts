// The rep saves a call, or leaves it for the list.
import { answer, done, hush, look, press } from '../hands.ts'
import { pause } from '../dice.ts'
import { addEmptied, leave } from './drafts.ts'
import {
  isHeld,
  isIn,
  isPar,
  isSent,
  isTyped,
  rowOf,
  settle,
  textsIn,
  type Play,
  type Sight,
  type Tab,
} from './play.ts'
import { answered, heard, unheard, type Save } from './saved.ts'
import { reload } from './sheets.ts'
import { standing } from './standing.ts'
import { besideOn, close } from './tabs.ts'
import { type } from './typing.ts'

/** Empties the lines for messages, and answers what a press of a button would save now. */
export async function beforeSave({ page, sheet }: Tab): Promise<Save> {
  await hush(page)
  const { boxes } = await look(page)
  return { sent: new Map(sheet!.typed), since: new Map(), shown: boxes }
}

export async function save(play: Play, tab: Tab): Promise<void> {
  const { page } = tab
  const sheet = tab.sheet!
  if (!sheet.typed.size && play.chance(0.8)) return
  const isReady = ({ sheet: its }: Tab) => !!its?.typed.size && !(its.isAnew && !its.visit)
  const other = play.tabs.find(one => one !== tab && isReady(one))
  if (other && isReady(tab) && play.chance(0.2)) return saveTogether(play, [tab, other])
  const now = await beforeSave(tab)
  play.log.push(`${tab.name} saves`)
  await page.locator('#saveVisit').click()
  const meanwhile = play.weighted([
    [30, 'type'],
    [5, 'reload'],
    [5, 'close'],
    [60, 'wait'],
  ])
  if (meanwhile === 'type') now.since = await type(play, tab).catch(() => new Map())
  else if (meanwhile !== 'wait') {
    await pause(play.below(40))
    unheard(play, sheet, now)
    return meanwhile === 'reload' ? reload(play, tab) : close(play, tab)
  }
  const { sheet: words } = await done(page, 'sheetMsg')
  play.log.push(`  “${words}”`)
  await answered(play, tab, words, now)
  await addOffered(play, tab, now.shown)
  for (const [box, text] of sheet.typed) {
    const { boxes } = await look(page)
    if (play.entries.has(text) && !isIn(boxes, box, text))
      throw new Error(
        `${text} was typed into ${box} of ${sheet.store.name} while it was saved, and the box shows “${boxes[box]}”`,
      )
  }
}

/** Two tabs save at once. Of two texts for the same box, nobody can tell which one is the later. */
async function saveTogether(play: Play, tabs: [Tab, Tab]): Promise<void> {
  play.log.push(`${tabs.map(({ name }) => name).join(' and ')} save at once`)
  await Promise.all(tabs.map(({ page }) => hush(page)))
  const saves = await Promise.all(
    tabs.map(async ({ page, sheet }): Promise<Save> => {
      const { boxes } = await look(page)
      return { sent: new Map(sheet!.typed), since: new Map(), shown: boxes }
    }),
  )
  const isOneStore = tabs[0].sheet!.store === tabs[1].sheet!.store
  // A save also sends what its device may still hold of the call.
  const sentBy = ({ device }: Tab, { sent, shown }: Save, box: string) =>
    sent.get(box) ?? (play.entries.get(shown[box] ?? '')?.tab.includes(device.name) ? shown[box] : undefined)
  const boxes = isOneStore ? new Set(saves.flatMap(({ sent }) => [...sent.keys()])) : []
  const inBoth = [...boxes].flatMap(box => {
    const texts = saves.map((one, i) => sentBy(tabs[i]!, one, box))
    return texts.includes(undefined) ? [] : texts.flatMap(text => play.entries.get(text!) ?? [])
  })
  const settleBoth = () => {
    for (const entry of inBoth) Object.assign(entry, { fate: 'either', why: 'two saves at once' })
  }
  settleBoth()
  await Promise.all(tabs.map(({ page }) => page.locator('#saveVisit').click()))
  const told = await Promise.all(tabs.map(async ({ page }) => (await done(page, 'sheetMsg')).sheet))
  // Each may have written over what the other has just been told is saved.
  for (const [i, { sheet }] of tabs.entries()) unheard(play, sheet!, saves[i]!, told[i])
  for (const [i, tab] of tabs.entries()) {
    const words = told[i]!
    play.log.push(`  “${words}”`)
    if (isSent(words) || isHeld(words)) await heard(play, tab, words, saves[i]!)
  }
  for (const [i, tab] of tabs.entries()) await addOffered(play, tab, saves[i]!.shown)
  settleBoth()
}

/** After a save, the page draws the sheet anew, and offers what was typed on the call in another tab of the device. */
async function addOffered(play: Play, tab: Tab, before: Sight['boxes']): Promise<void> {
  const { entries } = play
  const { store, typed } = tab.sheet!
  const { boxes } = await look(tab.page)
  // A text that the play had given up with its draft shows now, and didn't before the save.
  const isBack = ([box, text]: [string, string]) =>
    !isPar(box) && entries.get(text)?.why === 'saved since' && !isIn(before, box, text)
  const back = textsIn(boxes).filter(isBack)
  const all = back.length ? await standing(play) : null
  for (const [, text] of back) if (!all!.has(text)) settle(play, text, 'typed', 'offered back')
  const offered = textsIn(boxes).filter(([box, text]) => isTyped(play, text) && typed.get(box) !== text)
  const rows = offered.map(([box]) => rowOf(box))
  for (const [, text] of offered) entries.get(text)!.copies += 1
  for (const [box, text] of [...offered, ...Object.entries(boxes)])
    if (rows.includes(rowOf(box)) && !typed.has(box)) typed.set(box, text)
  addEmptied(typed, boxes, [...besideOn(play, tab, store), tab.device.drafts.get(store.id)])
}

/** Goes back to the list. The page asks what shall happen with what isn't saved. */
export async function toList(play: Play, tab: Tab): Promise<void> {
  const { page } = tab
  const now = await beforeSave(tab)
  await press(page, '#crumbSheet .toPick')
  const { question, answers } = await done(page)
  if (!question) {
    play.log.push(`${tab.name} goes to the list`)
    return leave(play, tab)
  }
  const choice = play.oneOf(answers)
  play.log.push(`${tab.name} goes to the list: ${choice}`)
  await answer(page, choice)
  if (choice === 'Go back') return
  if (choice.startsWith('Save')) {
    const { sheet: words } = await done(page, 'sheetMsg')
    play.log.push(`  “${words}”`)
    if (!(await answered(play, tab, words, now))) return
  }
  await page.locator('#v-pick.on').waitFor()
  leave(play, tab)
}
