// A call on which nothing was sold.
import { done, hush, look, press, write } from '../hands.ts'
import { newText, noteTyped, settle, sheetsOf, type Play, type Tab } from './play.ts'
import { heard, unheard } from './saved.ts'
import { typeOver } from './typing.ts'

/** Empties the order and closes the call as No sale, sometimes with a lost sale. */
export async function closeWithoutSale(play: Play, tab: Tab): Promise<void> {
  const { page } = tab
  const sheet = tab.sheet!
  const { store, typed } = sheet
  for (const [box, text] of Object.entries((await look(page)).boxes)) {
    if (!box.endsWith(' order') || !(Number(text) > 0)) continue
    // Once somebody has signed for the order, it is fixed.
    if (!(await write(page, box, ''))) return
    typeOver(play, typed.get(box), '')
    typed.set(box, '')
  }
  await hush(page)
  play.log.push(`${tab.name} sold nothing`)
  await press(page, '#noSaleBtn')
  // A colleague may have had the paper of the call signed.
  const refusal = page.locator('#sheetMsg', { hasText: "so it can't be closed as No sale" })
  await page.locator('#mLost.on').or(refusal).first().waitFor()
  if (await refusal.count()) return
  await page.locator('#lostWhy').selectOption('Store closed')
  const part = play.oneOf(store.shelf).part_no
  const lost = `${part} lost`
  let replaced = ''
  if (play.chance(0.5)) {
    const text = newText(play, 'lost')
    // The first row may show a sale that the call had lost before. It is replaced.
    replaced = `${await page.locator('#lostRows [data-part]').first().inputValue()} lost`
    typed.set(replaced, '')
    await page.locator('#lostRows [data-part]').first().fill(part)
    await page.locator('#lostRows [data-qty]').first().fill(text)
    noteTyped(play, tab, lost, text)
    typed.set(lost, text)
  }
  const { boxes: shown } = await look(page)
  await press(page, '#saveLost')
  const { view, list } = await done(page, 'lostMsg pickMsg')
  play.log.push(`  “${list}”`)
  if (view !== 'pick') {
    unheard(play, sheet, { sent: typed, shown })
    settle(play, typed.get(lost) ?? '', 'either', 'perhaps lost')
    for (const box of [lost, replaced]) typed.delete(box)
    return press(page, '#lostCancel')
  }
  await heard(play, tab, list, { sent: new Map(typed), since: new Map(), shown })
  play.unsold.add(sheet.visit)
  for (const paper of play.papers.values()) if (paper.visit === sheet.visit) paper.isEmpty = true
  // The call is closed now. What is typed on it in other tabs may not be offered again.
  for (const other of sheetsOf(play, store)) other.sharesDraft = true
  tab.sheet = null
}
