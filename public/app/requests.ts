import { orgBadges } from './grid.ts'
import { client } from './state.ts'

/** How many requests wait; null until somebody has counted them. */
export let REQ_PENDING: number | null = null

export async function loadRequestCount(): Promise<void> {
  const { count, error } = await client.from('rn_open_requests').select('*', { count: 'exact', head: true })
  if (!error) REQ_PENDING = count ?? 0
  orgBadges()
}

export async function loadRequests(): Promise<void> {}
export function wireRequests(): void {}
