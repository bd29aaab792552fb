// Reads the reps' load tickets, and which of them the warehouse is asked to discard.
import { client, early, newest } from '../../page/index.ts'
import { changed, page } from '../state.ts'

/** Whether verifying a load also puts it on the van; null if that can't be read. */
const postsOnVerify = async () => {
  const { data, error } = await client
    .from('rn_distributor_settings')
    .select('load_posts_on_verify')
    .eq('distributor_id', page.ME!.distributor_id!)
    .maybeSingle()
  return error ? null : data?.load_posts_on_verify !== false
}

/**
 * Reads what the list of loads shows. One answer has 1000 rows at most, so loads that still wait (`draft`) come before those on their van (`posted`).
 * Loads of one day are sorted by van and id, so that they don't change places when one of them is saved.
 */
export const readQueue = early(() =>
  Promise.all([
    client
      .from('rn_pull_queue')
      .select('*')
      .order('status')
      .order('doc_date', { ascending: false })
      .order('location_name')
      .order('id'),
    client
      .from('rn_stock_docs')
      .select('id, discard_requested_at, discard_requested_by_name')
      .eq('kind', 'load')
      .eq('status', 'draft')
      .not('discard_requested_at', 'is', null),
    page.POST_ON_VERIFY ?? postsOnVerify(),
  ]),
)

/** Reads the loads to pull: at the start, and whenever a load was signed or removed. */
export const loadQueue = newest(
  () => readQueue(),
  // `asks`: the requests to discard loads. `posts`: whether verifying a load also puts it on the van.
  async ([{ data, error }, asks, posts]) => {
    if (data) page.QUEUE = data
    page.UNREAD = error?.message ?? ''
    if (asks.data) page.DISCARD_ASKS = new Map(asks.data.map(ask => [ask.id, ask]))
    page.POST_ON_VERIFY = posts
    await changed('queue')
    return !error && !asks.error && posts !== null
  },
)

/** Reads one load again, because several people may work on it. Answers whether it could be read. */
export async function loadOne(id: string): Promise<boolean> {
  const [load, discardAnswer] = await Promise.all([
    client.from('rn_pull_queue').select('*').eq('id', id).maybeSingle(),
    client
      .from('rn_stock_docs')
      .select('id, discard_requested_at, discard_requested_by_name')
      .eq('id', id)
      .maybeSingle(),
  ])
  if (load.error || discardAnswer.error) return false
  // The load as it is on file; null if it is gone.
  const now = load.data
  page.QUEUE = now ? page.QUEUE.map(one => (one.id === id ? now : one)) : page.QUEUE.filter(one => one.id !== id)
  if (discardAnswer.data?.discard_requested_at) page.DISCARD_ASKS.set(id, discardAnswer.data)
  else page.DISCARD_ASKS.delete(id)
  loadQueue.outdate()
  await changed('queue')
  return true
}
