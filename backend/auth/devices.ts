// Devices that have signed in before. A device keeps a mark for every login that has signed in there. The mark gives no access, but wrong passwords
// are then counted for that device alone, so that a stranger's guesses lock nobody out. The mark ends when the login gets another password or
// address: somebody who knew the old password has no more tries at the new one than a stranger.
import { createHmac, randomBytes } from 'node:crypto'
import type { User } from './users.ts'

type Login = Pick<User, 'id' | 'updated_at'>

/** For so many logins, a device can show that they have signed in there. The one that signed in longest ago is forgotten first. */
const maxMarks = 20

/** The mark by which a device shows that a login has signed in there before. It is made from `updated_at`, too, so it ends when the login changes. */
const markOf = (device: string, { id, updated_at }: Login, key: string) =>
  createHmac('sha256', key).update(`device ${device} ${id} ${updated_at.getTime()}`).digest('base64url').slice(0, 22)

/** Splits what a device has sent into the device's id and its marks. Empty if that is no text, or too long. */
const idAndMarksIn = (device: unknown) => (typeof device === 'string' && device.length < 1000 ? device.split('.') : [])

/** The id of a device on which this login has signed in before; null for any other device. */
export function knownDevice(device: unknown, login: Login | undefined, key: string): string | null {
  const [id, ...marks] = idAndMarksIn(device)
  return id && login && marks.includes(markOf(id, login, key)) ? id : null
}

/** What the device keeps from now on: its id, and a mark for each login that has signed in there. */
export function markDevice(device: unknown, login: Login, key: string): string {
  const [id = '', ...marks] = idAndMarksIn(device)
  const deviceId = /^[\w-]{16}$/.test(id) ? id : randomBytes(12).toString('base64url')
  const mark = markOf(deviceId, login, key)
  return [deviceId, mark, ...marks.filter(other => other !== mark && /^[\w-]{22}$/.test(other))]
    .slice(0, maxMarks + 1)
    .join('.')
}
