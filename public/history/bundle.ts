// The whole history in one answer of several megabytes, which a device reads once.
import { client } from '../page/index.ts'
import { keepCopy, keptCopy } from './kept.ts'
import type { Bundle } from './rows.ts'

interface Copy {
  /** The history's version when it was asked for. */
  ver: unknown
  json: string
  at: number
}

function parsed(copy: Copy | undefined): Bundle | null {
  try {
    return copy ? (JSON.parse(copy.json) as Bundle) : null
  } catch {
    return null
  }
}

export async function readBundle(
  user: string,
): Promise<{ data: Bundle | null; error: { message: string } | null; known: boolean }> {
  const key = `bundle|${user}`
  const ask = () => Promise.resolve(client.rpc('rn_history_bundle', {}, { get: true }))
  const asked = Promise.resolve(client.rpc('rn_history_version', {}, { get: true }))
  const copy = await keptCopy<Copy>(key)
  // With nothing kept the download need not wait for the version.
  const early = copy ? null : ask()
  const { data, error: unknown } = await asked
  const version = unknown ? null : data
  const known = !!version
  const current = copy && version && copy.ver === version ? parsed(copy) : null
  if (current) return { data: current, error: null, known }

  const answer = await (early ?? ask())
  const bundle = answer.data as Bundle | null
  if (bundle && !answer.error) {
    // Not now: writing it out takes longer than drawing the page. A history that changed since the version was asked is read again next time.
    if (version) setTimeout(() => void keepCopy(key, { ver: version, json: JSON.stringify(bundle), at: Date.now() }))
    return { data: bundle, error: null, known }
  }
  const older = parsed(copy)
  return { data: older, error: older ? null : answer.error, known }
}
