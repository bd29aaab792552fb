import { build } from 'vite'
import { prepare } from '../backend/kit.ts'
import { readyChromium } from './browser.ts'

/** Every page test looks at one and the same build. */
export default async function setup(): Promise<void> {
  readyChromium()
  await Promise.all([prepare(), build()])
}
