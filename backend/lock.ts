// One process at a time may hold a data folder: two engines on the same files would ruin them.
import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** A socket, not a file with a number in it: it falls silent with its process, however that ends. */
const addressOf = (dir: string) => {
  const name = `fieldhand-${createHash('sha256').update(dir).digest('hex').slice(0, 16)}`
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), `${name}.sock`)
}

const answers = (address: string) => new Promise<boolean>(done => {
  const socket = connect(address, () => {
    socket.destroy()
    done(true)
  }).on('error', () => done(false))
})

/** Takes the folder, by its real path, until this process ends; false when another one has it. */
export async function takeFolder(dir: string): Promise<boolean> {
  const address = addressOf(dir)
  if (await answers(address)) return false
  if (process.platform !== 'win32') rmSync(address, { force: true })
  return new Promise((done, failed) => {
    const server = createServer(socket => socket.destroy())
    server.on('error', (error: NodeJS.ErrnoException) => (error.code === 'EADDRINUSE' ? done(false) : failed(error)))
    server.listen(address, () => done(true)).unref()
  })
}
