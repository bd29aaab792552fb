// The panel in which people put together groups of dealers.
import { NO_SIGNAL, whyNot } from '../../data/index.ts'
import { boxOf, guardUnsavedWork, tell, withViewLocked } from '../../page/index.ts'
import { askDiscard, contains, rnCanWork } from '../../session/index.ts'
import { $, assign, draw, html, type Markup, redraw, rnConfirm } from '../../theme/index.ts'
import { pushRung } from '../address.ts'
import { changed } from '../changed.ts'
import { mayLeavePrice } from '../charts/prices/strip.ts'
import { showRung } from '../rungs/steps.ts'
import { chosen, page, type Dealer, type ReportGroup } from '../state.ts'
import { chooseGroup, groupOf, loadGroups } from './groups.ts'
import { deleteGroup, saveGroup, type Draft } from './save.ts'

/** The group that is edited in the panel. */
let draft: Draft = newDraft(null)

function newDraft(group: ReportGroup | null): Draft {
  return {
    id: group?.id ?? crypto.randomUUID(),
    saved: group,
    name: group?.name ?? '',
    members: new Set(group?.members),
  }
}

/** Whether the panel is open. If the login has no access to this page, there is no panel. */
const isOpen = () => document.getElementById('groupPanel')?.hidden === false

function isChanged(): boolean {
  const { saved, name, members } = draft
  const had = saved?.members ?? []
  return isOpen() && (name !== (saved?.name ?? '') || members.size !== had.length || had.some(key => !members.has(key)))
}

const mayDiscard = async (): Promise<boolean> => !isChanged() || askDiscard()

/** Opens the panel with a group; with null, for a new one. */
async function open(group: ReportGroup | null): Promise<void> {
  if (!(await mayDiscard())) return
  draft = newDraft(group)
  $('groupPanel').hidden = false
  $('groupPanel').querySelector<HTMLElement>('.members')!.hidden = !rnCanWork(page.ME?.role)
  boxOf('groupName').value = draft.name
  boxOf('groupFind').value = boxOf('groupShowing').value = ''
  $('groupSave').textContent = group ? 'Save changes' : 'Save group'
  $('groupDelete').hidden = !group
  tell('groupMsg', '')
  drawList()
  drawDealers()
  $('groupPanel').scrollIntoView()
}

async function close(): Promise<void> {
  if (await mayDiscard()) $('groupPanel').hidden = true
}

/** Draws a button for each group that is saved. */
function drawList(): void {
  const entry = ({ id, name, members }: ReportGroup) =>
    html`<button type="button" class="btn" value="${id}" aria-pressed="${String(id === chosen.group)}">
      ${name} <span class="muted">· ${members.length}</span>
    </button>`
  draw($('groupList'), page.GROUPS.length ? html`${page.GROUPS.map(entry)}` : html`<p class="muted">None yet.</p>`)
}

/** The dealers that match the text in the search box and, if one is chosen, the kind: dealership or independent. */
function dealersFound(): Dealer[] {
  const typed = boxOf('groupFind').value
  const segmentShown = boxOf('groupShowing').value
  return [...page.DEALERS.values()]
    .filter(({ name, manufacturer, dealer_group, segment }) => {
      const hasText = [name, manufacturer, dealer_group].some(words => contains(words, typed))
      return hasText && (!segmentShown || segment === segmentShown)
    })
    .sort((a, b) => a.name.localeCompare(b.name))
}

function drawDealers(): void {
  const dealers = dealersFound()
  const facts = ({ terr, segment, manufacturer, dealer_group }: Dealer): string =>
    [terr, segment, manufacturer, dealer_group].filter(Boolean).join(' · ')
  const row = (dealer: Dealer): Markup =>
    html`<label class="tick"
      ><input type="checkbox" value="${dealer.key}"${draft.members.has(dealer.key) && html` checked`}>
      <span>${dealer.name} <span class="muted">${facts(dealer)}</span></span></label
    >`
  draw($('groupDealers'), html`${dealers.map(row)}`)
  $('groupShown').textContent = `${dealers.length} shown of ${page.DEALERS.size}.`
  drawCount()
}

const drawCount = () => redraw($('groupTicked'), `${draft.members.size} selected`)

/** Takes the checked dealers into the group, and the unchecked ones out of it. `isTicked`: first checks all the boxes, or clears them. */
function tick(boxes: Iterable<HTMLInputElement>, isTicked?: boolean): void {
  for (const box of boxes) {
    if (isTicked !== undefined) box.checked = isTicked
    if (box.checked) draft.members.add(box.value)
    else draft.members.delete(box.value)
  }
  drawCount()
}

const tickAll = (on: boolean) => tick($('groupDealers').querySelectorAll('input'), on)

/** Shows the report on one group, from the top of the page; null lifts the choice of a group. */
async function showGroup(id: string | null): Promise<void> {
  $('groupPanel').hidden = true
  if (!(await mayLeavePrice())) return
  chooseGroup(id)
  assign(chosen, { terr: null, dealer: null, product: null })
  return showRung()
}

async function save(): Promise<void> {
  if (!draft.name.trim()) return tell('groupMsg', 'Give the group a name.')
  if (!draft.members.size) return tell('groupMsg', 'Tick at least one dealer.')
  const { problem, saved } = await saveGroup(draft)
  if (problem)
    return tell(
      'groupMsg',
      whyNot('Could not save', `${problem}${/[.!?]$/.test(problem) || problem.endsWith(NO_SIGNAL) ? '' : '.'}`),
    )
  await loadGroups(saved)
  await showGroup(page.GROUPS.find(({ name }) => name === saved!.name)?.id ?? null)
}

async function remove(): Promise<void> {
  const { saved } = draft
  if (!(await rnConfirm(`Delete the group "${saved!.name}"? The dealers stay; only the list goes.`))) return
  const problem = await withViewLocked('groupPanel', () => deleteGroup(saved!))
  if (problem) return tell('groupMsg', whyNot('Could not delete', problem))
  page.GROUPS = page.GROUPS.filter(({ id }) => id !== saved!.id)
  await loadGroups()
  chooseGroup(chosen.group)
  $('groupPanel').hidden = true
  pushRung()
  await changed('report')
}

export function wireGroups(): void {
  $('groupsOpen').addEventListener('click', () => void (isOpen() ? close() : open(null)))
  $('body').addEventListener('click', event => {
    if ((event.target as Element).closest('[data-edit-group]')) void open(groupOf(chosen.group) ?? null)
  })
  $('groupList').addEventListener('click', async event => {
    const button = (event.target as Element).closest('button')
    if (button && (await mayDiscard())) await showGroup(button.value)
  })
  $('groupNew').addEventListener('click', () => void open(null))
  $('groupClose').addEventListener('click', () => void close())
  $('groupName').addEventListener('input', () => {
    draft.name = boxOf('groupName').value
  })
  for (const id of ['groupFind', 'groupShowing']) $(id).addEventListener('input', drawDealers)
  $('groupDealers').addEventListener('change', event => tick([event.target as HTMLInputElement]))
  $('groupAll').addEventListener('click', () => tickAll(true))
  $('groupNone').addEventListener('click', () => tickAll(false))
  $('groupSave').addEventListener('click', () => void withViewLocked('groupPanel', save))
  $('groupDelete').addEventListener('click', () => void remove())
  guardUnsavedWork({ isDirty: isChanged, ask: askDiscard })
}
