// One process at a time may hold a data folder: two engines on the same files would ruin them.
import { spawnSync } from 'node:child_process'
import { constants, openSync } from 'node:fs'
import { join } from 'node:path'
import { stopWith } from './settings.ts'

/** The flag that locks a file as it is opened, for each system that has one. */
const exclusiveFlag: Partial<Record<NodeJS.Platform, number>> = { darwin: 0x20, freebsd: 0x20, win32: 0x10000000 }

/** Locks the folder until this process ends, in whatever way it ends. Answers false if another process has locked it. */
export function lockFolder(dir: string): boolean {
  const file = join(dir, 'lock')
  const { O_RDWR, O_CREAT, O_NONBLOCK } = constants
  /** Undefined on Linux, which has no such flag. */
  const flag = exclusiveFlag[process.platform]
  if (flag) {
    try {
      return openSync(file, O_RDWR | O_CREAT | O_NONBLOCK | flag, 0o600) > 0
    } catch (error) {
      if (['EAGAIN', 'EBUSY'].includes((error as NodeJS.ErrnoException).code!)) return false
      throw error
    }
  }
  // On Linux, the program `flock` locks the file. The lock belongs to the file that this process keeps open, so it stays when the program has ended.
  const stdio = ['ignore', 'ignore', 'ignore', openSync(file, 'a', 0o600)] as const
  const { status, error } = spawnSync('flock', ['-n', '3'], { stdio: [...stdio] })
  if (error)
    stopWith('The program "flock" is missing. It comes with util-linux, and keeps two starts from one data folder.')
  return status === 0
}
