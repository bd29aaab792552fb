// Transfers: goods that go from one van to the other.
import { randomUUID } from 'node:crypto'
import type { Login } from '../../backend/kit.ts'
import type { Row } from '../../backend/make.ts'
import { put, send, someGoods, take, today, unitsAt, type Pending, type Play } from './play.ts'

/** Answers undefined where nothing is sent. */
export async function transfer(
  play: Play,
  from = play.oneOf(play.vans),
  to = play.vans.find(van => van !== from)!,
  goods = someGoods(play, part => Math.min(4, unitsAt(from, part))),
): Promise<Pending | undefined> {
  if (!Object.keys(goods).length) return
  const id = randomUUID()
  const p_lines = Object.entries(goods).map(([part_no, counted]) => ({ part_no, counted }))
  const sheet = { p_id: id, p_from: from.id, p_to: to.id, p_day: today(), p_lines }
  const { doc } = (await send(play, () => from.by.client.rpc('rn_transfer_send', sheet))) as Row
  // The database refuses it where the books hold less than the van really does, until somebody counts.
  if (!doc) return
  take(from, goods)
  const decide = async (by: Login, name: 'sign' | 'decline', status: string) => {
    const { doc: decided } = (await send(play, () => by.client.rpc(`rn_transfer_${name}`, { p_id: id }))) as Row
    if (decided.status !== status) throw new Error(`A transfer is ${decided.status}, not ${status}.`)
  }
  const sign = async () => {
    await decide(to.by, 'sign', 'posted')
    put(to, goods)
  }
  const decline = async () => {
    await decide(play.oneOf([from, to]).by, 'decline', 'void')
    put(from, goods)
  }
  return {
    id,
    goods,
    places: [from, to],
    next: [
      ['signed for', sign],
      ['signed for', sign],
      ['declined', decline],
    ],
  }
}
