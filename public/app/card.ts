/** A part of the home page, listed in `index.ts`. It redraws itself when the data that it shows has changed. */
export interface HomeCard {
  /** The view that contains the card: `load` is called each time this view opens. */
  view?: string
  load?: () => unknown
  /** Called once, before anybody has signed in. */
  wire?: () => void
}
