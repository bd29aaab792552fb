// Finds a Chromium: the setting CHROMIUM, then the PATH; on Debian, as root, it installs the package.
import { execFileSync } from 'node:child_process'
import { accessSync, constants, existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']

function onPath(): string | undefined {
  return names.flatMap(name => (process.env.PATH ?? '').split(delimiter).map(folder => join(folder, name))).find(file => {
    try {
      accessSync(file, constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

export function findChromium(): string {
  const set = process.env.CHROMIUM
  if (set) {
    if (existsSync(set)) return set
    throw new Error(`CHROMIUM names ${set}, and there is no such file.`)
  }
  const found = onPath()
  if (found) return found
  if (process.getuid?.() === 0 && existsSync('/usr/bin/apt-get')) {
    execFileSync('apt-get', ['update', '-qq'], { stdio: 'inherit' })
    execFileSync('apt-get', ['install', '-y', '-qq', '--no-install-recommends', 'chromium'], { stdio: 'inherit', env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } })
    const installed = onPath()
    if (installed) return installed
  }
  throw new Error('The page tests need Chromium: install it, or name its file in the setting CHROMIUM.')
}
