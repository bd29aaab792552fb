// Which device a browser runs on, by its user agent.

type Device = 'win' | 'mac' | 'ipad' | 'android'

export function deviceOf(agent: string, touchPoints: number): Device | null {
  // An iPad presents itself as a Mac, but no Mac takes two fingers.
  if (/iPad|iPhone|iPod/.test(agent) || (agent.includes('Macintosh') && touchPoints > 1)) return 'ipad'
  if (agent.includes('Android')) return 'android'
  if (agent.includes('Windows')) return 'win'
  return agent.includes('Macintosh') ? 'mac' : null
}
