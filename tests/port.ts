import { createServer } from 'node:net'

/** A free port. Outgoing connections get higher ones, so none of them takes this port before it is used. */
export async function freePort(): Promise<number> {
  const port = 10_000 + Math.floor(Math.random() * 20_000)
  const probe = createServer()
  const isFree = await new Promise<boolean>(done =>
    probe.once('error', () => done(false)).listen(port, '127.0.0.1', () => done(true)),
  )
  if (!isFree) return freePort()
  await new Promise(done => probe.close(done))
  return port
}
