// Programs that the tests need beside Node.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** The first of these programs that the PATH has. */
export const onPath = (...names: string[]): string | undefined =>
  names
    .flatMap(name => (process.env.PATH ?? '').split(delimiter).map(folder => join(folder, name)))
    .find(file => {
      try {
        accessSync(file, constants.X_OK)
        return true
      } catch {
        return false
      }
    })

/** Installs a package where that can be done without asking: on Debian, as root. Answers whether it is there now. */
export function install(name: string): boolean {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return false
  const apt = (...args: string[]) =>
    spawnSync('apt-get', ['-qq', ...args], {
      stdio: 'inherit',
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }).status === 0
  const add = () => apt('install', '-y', '--no-install-recommends', name)
  // The lists of packages are renewed only where it has to be: newer ones also bring newer versions of installed programs, perhaps under a running
  // browser.
  return add() || (apt('update') && add())
}
