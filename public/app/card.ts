/** A part of the home page. The one list in `index.ts` knows of it; it draws itself when what it shows has changed. */
export interface Card {
  /** The view that it stands in, for what it reads each time that view shows. */
  view?: string
  load?: () => unknown
  /** Once, before anybody has come in. */
  wire?: () => void
}
