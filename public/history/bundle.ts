// Reads a part of the history in one answer, perhaps of several megabytes. The device keeps it, and reads it again only once it has changed.
import { client } from '../page/index.ts'
import { readCopy, storeCopy } from './device-copies.ts'

/** What the device keeps of a part of the history. */
interface Copy {
  /** The version that the history had when it was read. */
  ver: unknown
  json: string
  /** When the device stored it. */
  at: number
}

function parsed<Part>(copy: Copy | undefined): Part | null {
  try {
    return copy ? (JSON.parse(copy.json) as Part) : null
  } catch {
    return null
  }
}

/** Reads a part of the history: `vm` is what dealers bought, `rv` what they sold. `hasHistory`: whether the distributor has a history at all. */
export async function readPart<Part>(
  part: 'vm' | 'rv',
  user: string,
): Promise<{ data: Part | null; error: { message: string } | null; hasHistory: boolean }> {
  const key = `${part}|${user}`
  const askForPart = () => Promise.resolve(client.rpc('rn_history_bundle', { p_part: part }, { get: true }))
  const askingVersion = Promise.resolve(client.rpc('rn_history_version', {}, { get: true }))
  const copy = await readCopy<Copy>(key)
  // If the device has no copy, the download begins at once: there is nothing whose version could be compared first.
  const begun = copy ? null : askForPart()
  const { data, error: versionError } = await askingVersion
  const version = versionError ? null : data
  const hasHistory = !!version
  const currentPart = copy && version && copy.ver === version ? parsed<Part>(copy) : null
  if (currentPart) return { data: currentPart, error: null, hasHistory }

  const answer = await (begun ?? askForPart())
  const whole = answer.data as Part | null
  if (whole && !answer.error) {
    // Writing the device's copy takes longer than drawing the page, so it waits until the page is drawn. If the history has changed since its version
    // was read, the copy counts as old, and the next visit reads all of it again.
    if (version) setTimeout(() => void storeCopy(key, { ver: version, json: JSON.stringify(whole), at: Date.now() }))
    return { data: whole, error: null, hasHistory }
  }
  const older = parsed<Part>(copy)
  return { data: older, error: older ? null : answer.error, hasHistory }
}
