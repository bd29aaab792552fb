// What the page knows: who reads, and which guide.
import type { Profile } from '../session/index.ts'

export const page = {
  ME: null as Partial<Profile> | null,
  ROLE: '',
}
