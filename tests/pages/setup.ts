import { build } from 'vite'
import { prepare } from '../backend/kit.ts'

/** Every page test looks at one and the same build. */
export default async function setup(): Promise<void> {
  await Promise.all([prepare(), build()])
}
