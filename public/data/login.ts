// What a page adds to its requests for a login, and what it takes out of the answers.
import { device } from '../theme/index.ts'

/** By this the sign-in service knows a device that has signed in before: strangers who guess keep nobody out there. It opens nothing. */
const MARK = 'rn.device'

export function withMark({ body, ...init }: RequestInit): RequestInit {
  if (typeof body !== 'string') return { body, ...init }
  return { ...init, body: JSON.stringify({ ...(JSON.parse(body) as object), device: device.read(MARK) ?? undefined }) }
}

/**
 * When a login ends is told by the server's clock. By one that is a day ahead it has always ended, and is renewed with each request; by
 * one behind it never does. So the auth client is left to reckon from its length.
 */
export async function byThisClock(response: Response): Promise<Response> {
  if (!response.ok) return response
  const { expires_at: _, device: mark, ...login } = (await response.json()) as { expires_at?: number; device?: string }
  if (mark) device.write(MARK, mark)
  return new Response(JSON.stringify(login), response)
}
