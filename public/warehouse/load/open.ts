// One load ticket as the warehouse works it.
import { page } from '../state.ts'
import { show } from '../views.ts'

export async function openDoc(id: string): Promise<void> {
  if (page.QUEUE.some(load => load.id === id)) show('sheet')
}

export function wireLoad(): void {
}
