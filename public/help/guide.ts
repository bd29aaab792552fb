// The types for the guides on the Help page: a guide consists of sections, each about one piece of work.
import type { Markup } from '../theme/index.ts'

export interface Section {
  /** The section's anchor in the address, and the key of its tick. */
  id: string
  /** The file name of the section's picture, without `.jpg`. */
  img?: string
  /** The words below the picture. */
  cap?: string
  /** The heading. */
  h: string
  /** The page on which the work is done. */
  page: string
  /** Whether the link to the page also names the reader's own territory. */
  t?: boolean
  /** How to get there, in the words of the navigation bar. */
  tab: string
  /** What to do, step by step. Buttons are in `<kbd>` and headings in bold, with the words that they have on the page itself. */
  steps: Markup[]
  /** Notes that are shown under “Good to know”. */
  know?: string[]
}

export interface Guide {
  name: string
  intro: string
  sections: Section[]
}
