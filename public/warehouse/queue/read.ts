// The reps' load tickets, with what their reps ask of the warehouse.
import { client, early, newest } from '../../page/index.ts'
import { changed, page } from '../state.ts'

const postsOnVerify = async () => {
  const { data, error } = await client
    .from('rn_distributor_settings')
    .select('load_posts_on_verify')
    .eq('distributor_id', page.ME!.distributor_id!)
    .maybeSingle()
  return error ? null : data?.load_posts_on_verify !== false
}

/** Those of one day keep their places, whichever was written to last. */
export const readQueue = early(() =>
  Promise.all([
    client.from('rn_pull_queue').select('*').order('doc_date', { ascending: false }).order('location_name').order('id'),
    client
      .from('rn_stock_docs')
      .select('id, discard_requested_at, discard_requested_by_name')
      .eq('kind', 'load')
      .eq('status', 'draft')
      .not('discard_requested_at', 'is', null),
    page.POST_ON_VERIFY ?? postsOnVerify(),
  ]),
)

/** At the start, and after every write that changes a load's stamps or takes it away. */
export const loadQueue = newest(
  () => readQueue(),
  async ([{ data, error }, asks, posts]) => {
    if (data) page.QUEUE = data
    page.UNREAD = error?.message ?? ''
    if (asks.data) page.DISCARD_ASKS = new Map(asks.data.map(ask => [ask.id, ask]))
    page.POST_ON_VERIFY = posts
    await changed('queue')
    return !error && !asks.error && posts !== null
  },
)

/** One of them as it stands now: several people work on a load. Answers whether that could be read. */
export async function loadOne(id: string): Promise<boolean> {
  const [load, ask] = await Promise.all([
    client.from('rn_pull_queue').select('*').eq('id', id).maybeSingle(),
    client
      .from('rn_stock_docs')
      .select('id, discard_requested_at, discard_requested_by_name')
      .eq('id', id)
      .maybeSingle(),
  ])
  if (load.error || ask.error) return false
  const now = load.data
  page.QUEUE = now ? page.QUEUE.map(one => (one.id === id ? now : one)) : page.QUEUE.filter(one => one.id !== id)
  if (ask.data?.discard_requested_at) page.DISCARD_ASKS.set(id, ask.data)
  else page.DISCARD_ASKS.delete(id)
  loadQueue.outdate()
  await changed('queue')
  return true
}
