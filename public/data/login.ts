// Adds the device's mark to each request that signs in or renews a login, and takes the time of expiry out of the answer.
import { device } from '../theme/index.ts'

/**
 * Where the device keeps its mark. By that, the sign-in service knows a device that has signed in before, and strangers who guess passwords can't
 * lock it out. The mark alone gives no access.
 */
const MARK_KEY = 'rn.device'

export function withDeviceMark({ body, ...init }: RequestInit): RequestInit {
  if (typeof body !== 'string') return { body, ...init }
  return {
    ...init,
    body: JSON.stringify({ ...(JSON.parse(body) as object), device: device.read(MARK_KEY) ?? undefined }),
  }
}

/**
 * Takes `expires_at` out of a login, because it goes by the server's clock. A device whose clock is a day ahead would renew the login with each
 * request, and one whose clock is behind would never do so. Without `expires_at`, the auth client works that time out by the device's own clock, from
 * how long a login is valid.
 */
export async function withoutExpiry(response: Response): Promise<Response> {
  if (!response.ok) return response
  const { expires_at: _, device: mark, ...login } = (await response.json()) as { expires_at?: number; device?: string }
  if (mark) device.write(MARK_KEY, mark)
  return new Response(JSON.stringify(login), response)
}
