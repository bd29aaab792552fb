// Transfers from this van or to it that are not signed for yet.
import { rnFetchAll } from '../../data/index.ts'
import { client, newest } from '../../page/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { readAtStart } from '../come-in.ts'
import { page, whenChanged } from '../state.ts'
import { openXfer } from './open.ts'

/** Answers a function that names a location by its id; “?” if the name is not known. */
async function readVanNames(): Promise<(id: string | null) => string> {
  const { data } = await rnFetchAll(() => client.from('rn_stock_locations').select('id, name'))
  return id => data?.find(van => van.id === id)?.name ?? '?'
}

async function read() {
  if (page.WH || !page.LOC) return { data: [], error: null, nameOf: () => '' }
  const here = page.LOC.id
  const [{ data, error }, nameOf] = await Promise.all([
    client
      .from('rn_stock_docs')
      .select('id, doc_date, notes, location_id, counterparty_location_id, sent_at')
      .eq('kind', 'transfer')
      .eq('status', 'draft')
      .or(`location_id.eq.${here},counterparty_location_id.eq.${here}`)
      .order('doc_date', { ascending: false }),
    readVanNames(),
  ])
  return { data: data ?? [], error, nameOf }
}

/** The transfers in the list, and a function that names a location by its id. */
type Read = Awaited<ReturnType<typeof read>>

function row(
  { id, notes, location_id, counterparty_location_id, sent_at }: Read['data'][number],
  nameOf: (id: string | null) => string,
): Markup {
  const isComing = counterparty_location_id === page.LOC!.id
  const state = !sent_at
    ? ' · not yet sent'
    : isComing
      ? html`<span class="gold"> · waiting for your sign-off</span>`
      : ' · waiting for their sign-off'
  const whose = isComing ? `From territory ${nameOf(location_id)}` : `To territory ${nameOf(counterparty_location_id)}`
  const canSign = isComing && !!sent_at
  return html`<li><span class="words"><b>${whose}</b> — ${notes}${state}</span>
    <button type="button" class="btn sm${canSign && ' go'}" value="${id}">${canSign ? 'Sign for it' : 'Open'}</button></li>`
}

/** Reads the transfers that are not signed for yet, and lists them. */
export const loadOpenXfers = newest(read, ({ data, error, nameOf }) => {
  $('openXfers').hidden = !error && !data.length
  if (error) draw($('openXferList'), html`<li class="msg">Could not read the transfers: ${error.message}</li>`)
  else draw($('openXferList'), html`${data.map(doc => row(doc, nameOf))}`)
  return !error
})

/** Takes a transfer off the list once it is signed for or declined. */
export function dropXfer(id: string): void {
  $('openXferList').querySelector(`[value="${id}"]`)?.closest('li')?.remove()
  $('openXfers').hidden = !$('openXferList').children.length
}

export function wireWaiting(): void {
  readAtStart(loadOpenXfers)
  whenChanged(['waiting'], loadOpenXfers)
  $('openXferList').addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (button) void openXfer(button.value)
  })
}
