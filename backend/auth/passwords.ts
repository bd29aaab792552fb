// Hashes and checks passwords. A hash is slow to compute on purpose, and is stored with the parameters that it was made with.
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { gate, type Asker } from '../gate.ts'

/** In characters. */
export const shortestPassword = 6
/** In bytes: the hosted service's hash takes no more. */
export const longestPassword = 72

/** A password as it is stored. `N`, `r` and `p` say how much work it takes to compute its hash. */
interface Hash {
  N: number
  r: number
  p: number
  salt: Buffer
  hash: Buffer
}

/** How much work it takes to compute the hash of a new password. */
const hashCost = { N: 2 ** 15, r: 8, p: 3 }
const hashBytes = 32
// The hash to compare with if no login has the given mail address, so that the answer takes as long as for a wrong password.
const dummyHash: Hash = { ...hashCost, salt: randomBytes(16), hash: randomBytes(hashBytes) }

export async function hashPassword(password: string, asker?: Asker): Promise<string> {
  const salt = randomBytes(16)
  const hash = await hashWith(password, { ...hashCost, salt }, hashBytes, asker)
  return `scrypt$${hashCost.N}$${hashCost.r}$${hashCost.p}$${salt.toString('base64url')}$${hash.toString('base64url')}`
}

export async function isPassword(password: string, stored: string | null | undefined, asker?: Asker): Promise<boolean> {
  const storedHash = parseHash(stored ?? '')
  /** The hash that the right password has. */
  const right = storedHash ?? dummyHash
  const same = timingSafeEqual(await hashWith(password, right, right.hash.length, asker), right.hash)
  return same && storedHash !== null
}

function parseHash(stored: string): Hash | null {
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

/** Hashes two passwords at a time. The process has four threads for this and for reading files. */
const hashingGate = gate(2)

/**
 * Whether one more password would wait too long: because `who` has sent many that still wait, or because many of other people wait and `who` has one
 * in the line already.
 */
export function isCrowded(who: string): boolean {
  /** How many passwords of this asker wait to be hashed. */
  const own = hashingGate.waiting(who)
  return own >= 20 || (own > 0 && hashingGate.waiting() >= 100)
}

/** Computes a hash of `length` bytes, once it is the asker's turn. */
const hashWith = (
  password: string,
  { N, r, p, salt }: Omit<Hash, 'hash'>,
  length: number,
  asker: Asker = { who: '' },
) =>
  hashingGate.run(
    asker,
    () =>
      new Promise<Buffer>((done, failed) => {
        scrypt(password, salt, length, { N, r, p, maxmem: 256 * N * r }, (error, hash) =>
          error ? failed(error) : done(hash),
        )
      }),
  )
