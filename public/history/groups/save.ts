// What is written of a group.
import { client, creation, refusal, removal } from '../../page/index.ts'
import { page, type Group } from '../state.ts'

export interface Draft {
  /** Made when the group is begun: saved twice it is one group all the same. */
  id: string
  /** As it was when its editing began; null for a new one. */
  saved: Group | null
  name: string
  /** Keys of dealers, also of those that the history no longer names. */
  members: Set<string>
}

const groups = () => client.from('rn_report_groups')

interface Outcome {
  problem: string | null
  saved?: Group
}

export async function saveGroup({ id, saved, name, members }: Draft): Promise<Outcome> {
  const written = {
    distributor_id: page.ME!.distributor_id!,
    name: name.trim(),
    members: [...members],
    updated_at: new Date().toISOString(),
  }
  if (!saved) {
    const answer = await groups()
      .insert({ ...written, id, created_by: page.ME!.id })
      .select()
    const problem = creation(answer)
    return problem ? { problem } : { problem, saved: answer.data?.[0] ?? { ...written, id, created_by: page.ME!.id! } }
  }
  const answer = await groups().update(written).eq('id', id).eq('updated_at', saved.updated_at).select()
  if (answer.error || answer.data.length) return { problem: refusal(answer), saved: answer.data?.[0] }
  const { data, error } = await groups().select().eq('id', id)
  const [now] = data ?? []
  if (error) return { problem: error.message }
  if (!now) return { problem: 'this group has been deleted' }
  // Nobody has touched it: this login may not.
  if (now.updated_at === saved.updated_at) return { problem: refusal({ data: [], error: null }) }
  return saveGroup({ id, saved: now, name, members: withTheirs(saved, now, members) })
}

/** What somebody else has added to a group or taken off since stays so. */
function withTheirs(before: Group, now: Group, mine: Set<string>): Set<string> {
  const had = new Set(before.members)
  const theirs = now.members.filter(key => mine.has(key) || !had.has(key))
  return new Set([...theirs, ...[...mine].filter(key => !had.has(key))])
}

export const deleteGroup = async (id: string): Promise<string | null> =>
  removal(await groups().delete().eq('id', id).select('id'), 1, () => groups().select('id').eq('id', id))
