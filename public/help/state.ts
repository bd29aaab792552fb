// What the Help page knows: the person who reads, and the role whose guide is shown.
import type { Profile } from '../session/index.ts'

export const page = {
  ME: null as Partial<Profile> | null,
  /** The key in `GUIDES` of the guide that is shown. It may be another one than that of the reader's own role. */
  ROLE: '',
}
