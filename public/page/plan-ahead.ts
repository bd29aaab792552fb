// The plan of a territory is written twelve weeks ahead whenever its calendar is opened. Who reads it elsewhere sees to that, too.
import { rnToday } from '../session/index.ts'
import { device } from '../theme/index.ts'
import { client } from './client.ts'

/** Once a day on each device. What was not written now is written by the next reader. */
export async function planAhead(territory: string): Promise<void> {
  const today = rnToday()
  const mark = `${today} ${territory}`
  if (device.read('rn.planned') === mark) return
  const { error } = await client.rpc('rn_plan_ahead', { p_territory: territory, p_today: today })
  if (!error) device.write('rn.planned', mark)
}
