// A territory's calls are planned twelve weeks ahead whenever its calendar is opened. Other pages that need the plan call this first.
import { rnToday } from '../session/index.ts'
import { device } from '../theme/index.ts'
import { client } from './client.ts'

/** Plans a territory's calls, once a day on each device. If that fails, the next page that needs the plan tries again. */
export async function planAhead(territory: string): Promise<void> {
  const today = rnToday()
  const plannedMark = `${today} ${territory}`
  if (device.read('rn.planned') === plannedMark) return
  const { error } = await client.rpc('rn_plan_ahead', { p_territory: territory, p_today: today })
  if (!error) device.write('rn.planned', plannedMark)
}
