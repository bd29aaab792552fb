// Opens a port. The application's and the backend's are opened in the same way.
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { addressOf } from './http.ts'

interface Port {
  /** The address at which this machine reaches the port. */
  address: string
  close: () => Promise<void>
}

export async function listen(serve: RequestListener, host: string, port: number): Promise<Port> {
  // Headers may be large, because some addresses have lists of ids in them. Idle connections stay open for long, because one that closes just as a
  // request comes in looks like an outage to the page.
  const server = createServer({ maxHeaderSize: 64 * 1024, keepAliveTimeout: 120_000 }, serve)
  server.on('clientError', refuseRaw)
  await new Promise<void>((ready, failed) => server.once('error', failed).listen(port, host, ready))
  return {
    address: addressOf(host, (server.address() as AddressInfo).port),
    close: () =>
      new Promise(done => {
        server.close(() => done())
        server.closeIdleConnections()
        setTimeout(() => server.closeAllConnections(), 2000).unref()
      }),
  }
}

/** Answers a request that can't be read, with headers that let the browser pass the answer on to the page. */
function refuseRaw(error: NodeJS.ErrnoException, socket: Duplex): void {
  if (!socket.writable) return void socket.destroy()
  const tooLong = error.code === 'HPE_HEADER_OVERFLOW'
  const body = JSON.stringify({
    code: tooLong ? 'too_large' : 'bad_request',
    message: tooLong ? 'The address of this request is too long.' : 'The request could not be read.',
  })
  socket.end(
    [
      tooLong ? 'HTTP/1.1 431 Request Header Fields Too Large' : 'HTTP/1.1 400 Bad Request',
      'access-control-allow-origin: *',
      'connection: close',
      'content-type: application/json; charset=utf-8',
      `content-length: ${Buffer.byteLength(body)}`,
      '',
      body,
    ].join('\r\n'),
  )
}
