import type { Row } from '../data/index.ts'
import { client, page } from './state.ts'

/** The distributor's settings row as last read; null before, and when it has none. */
export let PAPER: Row<'rn_distributor_settings'> | null = null

export async function loadPaper(): Promise<void> {
  const { data, error } = await client.from('rn_distributor_settings').select('*').eq('distributor_id', page.ME!.distributor_id!).maybeSingle()
  if (!error) PAPER = data
}

export function wirePaper(): void {}
