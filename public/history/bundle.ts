// Reads what dealers bought, or what they sold, in one answer of perhaps several megabytes. The device keeps a copy, and the answer is read again
// only once the figures have changed.
import { client } from '../page/index.ts'
import { readCopy, storeCopy } from './device-copies.ts'

/** The device's copy of what dealers bought, or of what they sold. */
interface Copy {
  /** The version that the database's figures had when the copy was read. */
  ver: unknown
  json: string
  /** When the device stored the copy. */
  at: number
}

function parsed<Part>(copy: Copy | undefined): Part | null {
  try {
    return copy ? (JSON.parse(copy.json) as Part) : null
  } catch {
    return null
  }
}

/** Reads what dealers bought (`vm`), or what they sold (`rv`). `hasHistory`: whether the distributor has any such figures. */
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
    // was read, the copy counts as old, and all of it is read again when the page is next opened.
    if (version) setTimeout(() => void storeCopy(key, { ver: version, json: JSON.stringify(whole), at: Date.now() }))
    return { data: whole, error: null, hasHistory }
  }
  const older = parsed<Part>(copy)
  return { data: older, error: older ? null : answer.error, hasHistory }
}
