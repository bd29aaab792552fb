// Devices that have signed in before. Each keeps a mark for every login that did: it opens nothing, and has their misses there counted for that
// device alone, so that no stranger's guesses shut them out.
import { createHmac, randomBytes } from 'node:crypto'

const most = 20

const markOf = (id: string, email: string, key: string) =>
  createHmac('sha256', key).update(`device ${id} ${email}`).digest('base64url').slice(0, 22)

const read = (device: unknown) => (typeof device === 'string' && device.length < 1000 ? device.split('.') : [])

/** What a device is told apart by, once this login has signed in there. */
export function knownDevice(device: unknown, email: string, key: string): string | null {
  const [id, ...marks] = read(device)
  return id && marks.includes(markOf(id, email, key)) ? id : null
}

/** What the device keeps from now on, whoever else has signed in there. */
export function markDevice(device: unknown, email: string, key: string): string {
  const [id = '', ...marks] = read(device)
  const own = /^[\w-]{16}$/.test(id) ? id : randomBytes(12).toString('base64url')
  const mark = markOf(own, email, key)
  return [own, mark, ...marks.filter(other => other !== mark && /^[\w-]{22}$/.test(other))].slice(0, most + 1).join('.')
}
