import type { Rollup } from './sums.ts'

export function renderWarehouse(_locations: Rollup['locs'], _onHand: Rollup['hand']): void {}
export async function loadTerrCounts(): Promise<void> {}
export function wireInventory(): void {}
