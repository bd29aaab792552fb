// Passwords for issued logins. Signs that are easily misread are left out.
const signs = '23456789abcdefghjkmnpqrstuvwxyz'

export function madePassword(): string {
  let made = ''
  while (made.length < 8) {
    const [byte] = crypto.getRandomValues(new Uint8Array(1))
    // The few values past the last whole round would make the first signs likelier.
    if (byte! < 256 - (256 % signs.length)) made += signs[byte! % signs.length]
  }
  return `${made.slice(0, 4)}-${made.slice(4)}`
}

/** The password to set: the one that was sent, else a new one; or why the one sent can't be it. */
export function readPassword(sent: unknown): { password: string } | 'weak_password' | 'long_password' {
  if (sent === undefined || sent === null) return { password: madePassword() }
  const password = typeof sent === 'string' ? sent.trim() : ''
  if (password.length < 6) return 'weak_password'
  // The auth service counts bytes.
  return new TextEncoder().encode(password).length > 72 ? 'long_password' : { password }
}
