import { existsSync } from 'node:fs'
import { install, onPath } from '../install.ts'

/** Chromium without windows: a page costs it two thirds of what it costs the whole browser. */
const shell = 'chromium-headless-shell'
const whole = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']

/** The browser named in the setting CHROMIUM, or one on the PATH. */
export function findChromium(): string {
  const set = process.env.CHROMIUM
  if (set && !existsSync(set)) throw new Error(`CHROMIUM names ${set}, and there is no such file.`)
  const found = set || onPath(shell, ...whole)
  if (!found) throw new Error('The page tests need Chromium: install it, or name its file in the setting CHROMIUM.')
  return found
}

/** Debian's fonts with the widths of Arial, which most machines have: with them, paper is measured as people see it. */
const fonts = '/usr/share/fonts/truetype/liberation'

/** Installs Chromium and its fonts where that can be done. It runs once, before any test: two installations at the same moment break each other. */
export function readyChromium(): void {
  if (!process.env.CHROMIUM && !onPath(shell) && !install(shell) && !onPath(...whole)) install('chromium')
  if (!existsSync(fonts)) install('fonts-liberation')
}
