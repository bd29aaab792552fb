// Orders become documents, and stores sign for them.
import { done, hush, press, raised } from '../hands.ts'
import { leave } from './drafts.ts'
import { isHeld, isSent, type Paper, type Play, type Tab } from './play.ts'
import { heard, unheard } from './saved.ts'
import { beforeSave } from './saving.ts'

/** Makes documents from the order. With signal, the page goes to the invoice. Without it, the documents are held, and the store may sign at once. */
export async function invoice(play: Play, tab: Tab): Promise<void> {
  const { page } = tab
  const sheet = tab.sheet!
  const now = await beforeSave(tab)
  await press(page, '#toSummary')
  const summary = await done(page, 'sum sheetMsg')
  if (summary.view !== 'sum') return void play.log.push(`${tab.name} has nothing to invoice: “${summary.sheet}”`)
  // The order may take more from the van than the distributor allows, until somebody counts it.
  if (await page.locator('#sumInvoice').isDisabled()) {
    play.log.push(`${tab.name} may not invoice`)
    await press(page, '#sumBack')
    return page.locator('#v-sheet.on').waitFor()
  }
  await press(page, '#sumInvoice')
  const sight = await raised(page)
  play.log.push(`${tab.name} invoices ${sheet.store.name}: ${sight.view} “${sight.sheet}” “${sight.sum}”`)
  const isRaised = sight.view === 'doc'
  if (isRaised || isSent(sight.sheet) || isHeld(sight.sheet)) await heard(play, tab, sight.sheet || 'Saved.', now)
  else unheard(play, sheet, now, `${sight.sheet}${sight.sum}`)
  if (sight.confirms) await press(page, '#rnConfNo')
  if (isRaised) return leaveInvoice(play, tab)
  if (sight.view === 'held') {
    await signHeld(play, tab)
    await press(page, '#heldBack')
  } else if (sight.view === 'sum') await press(page, '#sumBack')
  await page.locator('#v-sheet.on').waitFor()
}

/** The tab shows a new invoice on the page for documents, and goes back to the list of calls. */
async function leaveInvoice(play: Play, tab: Tab): Promise<void> {
  const { page } = tab
  const id = new URL(page.url()).searchParams.get('i')!
  const [doc] = await play.backend.sql<{ visit: string }>('select visit_id as visit from rn_invoices where id = $1', [
    id,
  ])
  notePaper(play, id, { visit: doc!.visit, isHeld: false })
  play.read.push(await page.locator('#arrive').innerText())
  leave(play, tab)
  await page.goto(`visit.html?t=${play.round.territory}`)
  await page.locator('.view.on').waitFor()
}

function notePaper({ papers, unsold }: Play, id: string, made: Pick<Paper, 'visit' | 'isHeld'>): Paper {
  const isEmpty = made.isHeld && unsold.has(made.visit)
  const paper = papers.get(id) ?? { ...made, isSigned: false, isSubmitted: false, isEmpty }
  papers.set(id, paper)
  return paper
}

/** The store signs for documents that were made without signal, or the rep submits them, or both, or neither. */
async function signHeld(play: Play, { name, page }: Tab): Promise<void> {
  const held = await page.evaluate(async () => {
    const shown = document.querySelectorAll('#heldDocs article').length
    return (await window.rnOutbox!.all()).flatMap(job =>
      job.kind === 'invoice' && job.payload.docs?.length === shown
        ? [{ visit: job.payload.visitId, ids: job.payload.docs.map(({ head }) => head.id) }]
        : [],
    )
  })
  // Where the device holds the paper of two calls, the screen doesn't tell whose it shows.
  if (held.length !== 1) return
  const { visit, ids } = held[0]!
  const [paper] = ids.map(id => notePaper(play, id, { visit, isHeld: true })) as [Paper]
  /** The first word of what the page says of a signature or a submission. */
  const told = async () => {
    const words = await page.waitForFunction(
      () =>
        /^(Recorded|Submitted|This device)/.exec(document.getElementById('heldDocMsg')!.textContent)?.[0] ??
        /^This device/.exec(document.getElementById('hsMsg')!.textContent)?.[0],
      null,
      { polling: 10 },
    )
    return words.jsonValue()
  }
  if (!paper.isSigned && play.chance(0.7)) {
    await hush(page)
    await press(page, '#heldDocs [data-act=sign]')
    // Where the device knows no price for a part, the page asks first: the store would get it for nothing.
    const question = page.locator('#rnConfYes')
    await page.locator('#hsBy').or(question).and(page.locator(':visible')).first().waitFor()
    if (await question.isVisible()) await press(page, '#rnConfYes')
    await page.locator('#hsBy').fill('Pat')
    await press(page, '#hsPaper')
    paper.isSigned = (await told()) === 'Recorded'
    play.log.push(`${name} has it signed: ${paper.isSigned}`)
    if (!paper.isSigned) return press(page, '#hsCancel')
  }
  if (paper.isSigned && !paper.isSubmitted && play.chance(0.6)) {
    await hush(page)
    await press(page, '#heldDocs [data-act=submit]')
    await press(page, '#rnConfYes')
    paper.isSubmitted = (await told()) === 'Submitted'
    play.log.push(`${name} submits it: ${paper.isSubmitted}`)
  }
}

/** On a device that isn't played, a colleague has a store sign for one of the documents. */
export async function signElsewhere({ backend, round, colleagues, log }: Play): Promise<void> {
  const signed = await backend.sql<{ id: string; document_no: string }>(
    `update rn_invoices set signed_on_paper = true, signed_at = now() where id in (
      select id from rn_invoices where distributor_id = $1 and status = 'draft' and not signed_on_paper and signature is null limit 1)
    returning id, document_no`,
    [round.distributor],
  )
  for (const { id, document_no } of signed) {
    log.push(`a colleague has ${document_no} signed`)
    colleagues.add(id)
  }
}
