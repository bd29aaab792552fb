// Saves and deletes groups of dealers.
import { REMOVE_AGAIN, saveRows } from '../../data/index.ts'
import { client, insertRefusal, refusal } from '../../page/index.ts'
import { page, type ReportGroup } from '../state.ts'

/** A group while somebody edits it. */
export interface Draft {
  /** The group's id, made when somebody begins the group. So saving it twice makes one group. */
  id: string
  /** The group as it was when its editing began; null for a new group. */
  saved: ReportGroup | null
  name: string
  /** The keys of the dealers in the group, also of dealers that the page has no figures for any more. */
  members: Set<string>
}

const groupsTable = () => client.from('rn_report_groups')

/** `problem`: why the group was not saved. `saved`: the group as it is stored now. */
interface Outcome {
  problem: string | null
  saved?: ReportGroup
}

export async function saveGroup({ id, saved, name, members }: Draft): Promise<Outcome> {
  const [distributor_id, typed] = [page.ME!.distributor_id!, { name: name.trim(), members: [...members] }]
  if (!saved) {
    const newGroup = { ...typed, id, distributor_id, created_by: page.ME!.id!, updated_at: new Date().toISOString() }
    const answer = await groupsTable().insert(newGroup).select()
    const problem = insertRefusal(answer)
    return problem ? { problem } : { problem, saved: answer.data?.[0] ?? newGroup }
  }
  const { data, error } = await groupsTable().select().eq('id', id)
  if (error) return { problem: error.message }
  const [storedGroup] = data
  if (!storedGroup) return { problem: 'this group has been deleted' }
  const row = {
    key: { id },
    now: { ...typed, members: [...withTheirs(saved, storedGroup, members)] },
    known: { name: saved.name, members: storedGroup.members },
  }
  const answer = await saveRows(client, 'rn_report_groups', [row])
  return { problem: refusal(answer, 0), saved: answer.data?.[0] ?? storedGroup }
}

/** The group's members after this edit, with what somebody else has added or removed since it began. */
function withTheirs(before: ReportGroup, now: ReportGroup, mine: Set<string>): Set<string> {
  const had = new Set(before.members)
  const theirs = now.members.filter(key => mine.has(key) || !had.has(key))
  return new Set([...theirs, ...[...mine].filter(key => !had.has(key))])
}

/** Deletes a group. Answers why that failed, or null. */
export async function deleteGroup({ id, name, members }: ReportGroup): Promise<string | null> {
  const row = { key: { id }, now: null, known: { name, members } }
  return refusal(await saveRows(client, 'rn_report_groups', [row], undefined, REMOVE_AGAIN), 0)
}
