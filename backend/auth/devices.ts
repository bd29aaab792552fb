// Devices that have signed in before. Each keeps a mark for every login that did: it opens nothing, and has their misses there counted for that
// device alone, so that no stranger's guesses shut them out. It holds until the login gets another password or address: whoever collects marks while
// they know a password guesses the next one as a stranger.
import { createHmac, randomBytes } from 'node:crypto'
import type { User } from './users.ts'

type Login = Pick<User, 'id' | 'updated_at'>

const most = 20

const markOf = (device: string, { id, updated_at }: Login, key: string) =>
  createHmac('sha256', key).update(`device ${device} ${id} ${updated_at.getTime()}`).digest('base64url').slice(0, 22)

const read = (device: unknown) => (typeof device === 'string' && device.length < 1000 ? device.split('.') : [])

/** What a device is told apart by, once this login has signed in there. */
export function knownDevice(device: unknown, login: Login | undefined, key: string): string | null {
  const [id, ...marks] = read(device)
  return id && login && marks.includes(markOf(id, login, key)) ? id : null
}

/** What the device keeps from now on, whoever else has signed in there. */
export function markDevice(device: unknown, login: Login, key: string): string {
  const [id = '', ...marks] = read(device)
  const own = /^[\w-]{16}$/.test(id) ? id : randomBytes(12).toString('base64url')
  const mark = markOf(own, login, key)
  return [own, mark, ...marks.filter(other => other !== mark && /^[\w-]{22}$/.test(other))].slice(0, most + 1).join('.')
}
