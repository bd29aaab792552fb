// Passwords as they are stored: a slow hash that carries its own parameters.
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'

export const shortestPassword = 6
/** In bytes: the hosted service's hash takes no more. */
export const longestPassword = 72

interface Hash {
  N: number
  r: number
  p: number
  salt: Buffer
  hash: Buffer
}

const cost = { N: 2 ** 15, r: 8, p: 3 }
const size = 32
// Compared against where there is no login, so that it takes as long as a wrong password.
const nobody: Hash = { ...cost, salt: randomBytes(16), hash: randomBytes(size) }

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16)
  const hash = await derive(password, { ...cost, salt }, size)
  return `scrypt$${cost.N}$${cost.r}$${cost.p}$${salt.toString('base64url')}$${hash.toString('base64url')}`
}

/** `from`: who asks. Of several each has a turn, however much one of them asks. */
export async function isPassword(password: string, stored: string | null | undefined, from = ''): Promise<boolean> {
  const known = read(stored ?? '')
  const right = known ?? nobody
  const same = timingSafeEqual(await derive(password, right, right.hash.length, from), right.hash)
  return same && known !== null
}

function read(stored: string): Hash | null {
  const [, N, r, p, salt, hash] = /^scrypt\$(\d+)\$(\d+)\$(\d+)\$([\w-]+)\$([\w-]+)$/.exec(stored) ?? []
  if (!salt || !hash) return null
  return {
    N: Number(N),
    r: Number(r),
    p: Number(p),
    salt: Buffer.from(salt, 'base64url'),
    hash: Buffer.from(hash, 'base64url'),
  }
}

const derive = (password: string, { N, r, p, salt }: Omit<Hash, 'hash'>, length: number, from = '') =>
  inTurn(
    from,
    () =>
      new Promise<Buffer>((done, failed) => {
        scrypt(password, salt, length, { N, r, p, maxmem: 256 * N * r }, (error, hash) =>
          error ? failed(error) : done(hash),
        )
      }),
  )

/** The process has four threads for this and for reading files: two are left to those. */
const atOnce = 2
let atWork = 0
/** Who waits for a turn, by who asks. */
const waiting = new Map<string, (() => void)[]>()

/** Whether so many wait already that one more would wait too long. */
export const isCrowded = (from: string): boolean =>
  (waiting.get(from)?.length ?? 0) >= 20 || [...waiting.values()].flat().length >= 100

async function inTurn<T>(from: string, work: () => Promise<T>): Promise<T> {
  if (atWork < atOnce) atWork += 1
  else await new Promise<void>(go => waiting.set(from, [...(waiting.get(from) ?? []), go]))
  try {
    return await work()
  } finally {
    const [next] = waiting
    if (next) {
      const [who, [go, ...others]] = next
      waiting.delete(who)
      if (others.length) waiting.set(who, others)
      go!()
    } else atWork -= 1
  }
}
