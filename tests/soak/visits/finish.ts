// The end of the day: everything is sent, and the database is held against what the rep was told.
import { rest } from '../hands.ts'
import { onFile, type Standing } from '../told.ts'
import { isTyped, type Device, type Paper, type Play, type Tab } from './play.ts'
import { mustStand } from './standing.ts'
import { closeAll, open } from './tabs.ts'

/** `mark` names the version of the application that all devices have to use by now. */
export async function finish(play: Play, mark: string): Promise<void> {
  await play.turn('good')
  await closeAll(play)
  const last: Tab[] = []
  for (const device of play.devices) last.push(await sendAll(play, device, mark))
  const all = await onFile(play.backend, play.round.distributor)
  checkTexts(play, all)
  await checkShelves(play)
  await checkPaper(play)
  await checkOrders(play, last)
  for (const tab of last) await checkDrafts(play, tab, all)
}

/** Opens the last tab of a device, and waits there until nothing is held any more. */
async function sendAll(play: Play, device: Device, mark: string): Promise<Tab> {
  const tab = await open(play, device)
  const { page } = tab
  for (let i = 0; !(await page.locator(`link[href^="${mark}"]`).count()); i++) {
    if (i > 20) throw new Error('the update never came into use')
    await page.reload()
  }
  for (let i = 0; await page.evaluate(() => window.rnOutbox!.count()); i++) {
    if (i > 60) throw new Error('some work never went')
    await rest(3000)
    // The page doesn't send by itself what was refused too often, nor paper that nobody has signed.
    const failed = page.locator('#heldList li', { hasText: /Would not send|Not signed yet/ }).locator('[data-send]')
    if (await failed.count())
      await failed
        .first()
        .click({ timeout: 2000 })
        .catch(() => {})
  }
  await rest(3000)
  return tab
}

/** What was saved stands in the database, and what is gone hasn't come back. */
function checkTexts(play: Play, all: Standing): void {
  for (const store of play.round.stores) mustStand(play, all, store, 'in the end')
  const wrong = [...play.entries.values()].flatMap(({ text, box, fate, why, copies }) => {
    const places = all.get(text) ?? []
    if (places.length > copies) return `${text} stands ${places.length} times`
    return places.length && fate === 'gone' ? `${text} in ${box} came back (${why})` : []
  })
  if (wrong.length) throw new Error(wrong.join('\n'))
}

/** Parts are on the shelf, or off it, as the rep was told. */
async function checkShelves({ backend, round, shelves }: Play): Promise<void> {
  const missing = new Map(shelves)
  for (const { shelf, active } of await backend.sql<{ shelf: string; active: boolean }>(
    `select account_id || ' ' || part_no as shelf, active from rn_account_products where distributor_id = $1`,
    [round.distributor],
  )) {
    const stays = shelves.get(shelf) ?? 'either'
    if (stays !== 'either' && stays !== active)
      throw new Error(`${shelf} was told to be ${stays ? 'on' : 'off'} the shelf`)
    missing.delete(shelf)
  }
  const joined = [...missing].filter(([, stays]) => stays === true)
  if (joined.length) throw new Error(`never joined the shelf: ${joined.join(', ')}`)
}

interface Filed {
  id: string
  visit: string
  /** Calls that were merged into its call. */
  merged: string[]
  status: string
  kind: string
  signer: string | null
  inked: boolean
  lines: number
}

/** Every document that was made is in the database once, with its signature, and submitted if it was. */
async function checkPaper({ backend, round, papers, colleagues }: Play): Promise<void> {
  const filed = await backend.sql<Filed>(
    `select id, visit_id as visit, (select merged from rn_visits where id = visit_id), status, kind, received_by as signer, signed_at is not null as inked, (select count(*)::int from rn_invoice_lines where invoice_id = i.id) as lines
      from rn_invoices i where distributor_id = $1`,
    [round.distributor],
  )
  const docs = filed.filter(({ status }) => status !== 'void')
  const isRight = (doc: Filed, { visit, isSigned, isSubmitted, isEmpty }: Paper) =>
    (doc.lines || isEmpty) &&
    // A document goes along where its call was merged into another one.
    (doc.visit === visit || doc.merged.includes(visit)) &&
    (!isSigned || doc.signer === 'Pat' || colleagues.has(doc.id)) &&
    (!isSubmitted || doc.status === 'signed')
  for (const [id, paper] of papers) {
    const { visit, isSigned, isSubmitted, isHeld, isEmpty } = paper
    // An unsigned document is void and empty once its call orders nothing of it any more.
    if (!isSigned && filed.some(one => one.id === id && one.status === 'void' && !one.lines)) continue
    // If nobody has signed a held document, its order goes onto the document that another device has made of the same call meanwhile.
    const others = isHeld && !isSigned ? docs.filter(one => one.visit === visit) : []
    const doc = docs.find(one => one.id === id) ?? others[0]
    // A held document isn't made at all if another device has closed its call without a sale.
    if (!doc && isHeld && !isSigned && isEmpty) continue
    if (!doc || !isRight(doc, paper))
      throw new Error(
        `paper ${id} of ${visit}, signed: ${isSigned}, submitted: ${isSubmitted}, is on file as ${JSON.stringify(doc)}`,
      )
  }
  // A device without signal doesn't know what others have made of the same call, and signed documents stay as they are: more orders take another one.
  const twice = docs
    .filter(({ id, inked }) => papers.get(id)?.isHeld === false && !inked)
    .filter((doc, _, raised) =>
      raised.some(other => other !== doc && other.visit === doc.visit && other.kind === doc.kind),
    )
  if (twice.length) throw new Error(`billed twice: ${JSON.stringify(twice)}`)
}

/** The documents of a call bill what it orders, or a message has told the difference. */
async function checkOrders({ backend, round, entries, arrived, blanked, read }: Play, last: Tab[]): Promise<void> {
  const lines = await backend.sql<{ visit: string; part: string; ordered: number; billed: number[] }>(
    `with paper as (select id, visit_id from rn_invoices where distributor_id = $1 and status <> 'void')
      select visit_id as visit, part_no as part, coalesce(sum(ordered), 0)::float as ordered, coalesce(array_agg(qty::float) filter (where qty <> 0), '{}') as billed
      from (select visit_id, part_no, ordered, null as qty from rn_visit_lines where visit_id in (select visit_id from paper)
        union all select visit_id, part_no, null, qty from paper join rn_invoice_lines on invoice_id = paper.id) l
      group by 1, 2`,
    [round.distributor],
  )
  const listed = await Promise.all(last.map(({ page }) => page.locator('#fixedList').innerText()))
  const unsaid = lines.filter(({ visit, part, ordered, billed }) => {
    const agrees = [...billed, billed.reduce((sum, qty) => sum + qty, 0)].includes(ordered)
    const tells = (words: string) =>
      words.includes(part) && /still says|on no document yet|were not raised again|was not raised again/.test(words)
    // The rep may have left before the answer that tells it. The call itself shows what is still to be billed.
    const entry = entries.get(String(ordered))
    const isUnheard =
      entry?.why === 'found saved' ||
      (entry?.fate !== 'saved' && arrived.has(String(ordered))) ||
      (!ordered && blanked.has(`${visit} ${part} order`))
    return !agrees && !isUnheard && ![...read, ...listed].some(tells)
  })
  if (unsaid.length) throw new Error(`call and paper differ, and nobody was told: ${JSON.stringify(unsaid)}`)
}

/** What was typed and never saved is still kept on its device. */
async function checkDrafts(play: Play, { page, device }: Tab, all: Standing): Promise<void> {
  for (const store of play.round.stores) {
    const draft = device.drafts.get(store.id)
    const kept = await page.evaluate(id => localStorage.getItem(`rn.draft.${id}`) ?? '', store.id)
    const lost = [...(draft?.isSure ? draft.typed : [])].filter(
      ([, text]) => isTyped(play, text) && !all.has(text) && !kept.includes(text),
    )
    if (lost.length) throw new Error(`typed on ${store.name} and offered no more: ${lost.join(', ')}`)
  }
}
