// What a guide is made of.
import type { Markup } from '../theme/index.ts'

export interface Section {
  /** Names its anchor and its tick. */
  id: string
  /** Its picture under `help/`, and what that shows. */
  img?: string
  cap?: string
  h: string
  /** Where the work is done. */
  page: string
  /** The link leads to the reader's own territory. */
  t?: boolean
  /** How to get there, as the bar reads. */
  tab: string
  /** Buttons stand as key caps, headings in bold, both as their page writes them. */
  steps: Markup[]
  know?: string[]
}

export interface Guide {
  name: string
  intro: string
  sections: Section[]
}
