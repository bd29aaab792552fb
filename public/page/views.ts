// The views of a page, of which one shows.

export interface Views<View extends string> {
  show: (view: View) => void
  isShowing: (view: View) => boolean
  /** The one that shows; whoever has no access here has none. */
  showing: () => View | undefined
  /** What somebody asks for last is shown. Answers whether that is still so, for whoever has to read first. */
  asking: () => () => boolean
  /** Answers whether nobody has asked for anything else since, or gone elsewhere. */
  staying: () => () => boolean
}

/** A view may wait so long for its reads; then it comes in and goes on filling itself. */
export const inTime = (reads: Promise<unknown>): Promise<unknown> =>
  Promise.race([reads.catch(() => {}), new Promise(done => setTimeout(done, 1500))])

export function views<View extends string>(): Views<View> {
  let wishes = 0
  const showing = () => document.querySelector('.view.on')?.id.slice('v-'.length) as View | undefined
  const staying = () => {
    const mine = wishes
    return () => mine === wishes
  }
  return {
    showing,
    staying,
    isShowing: view => showing() === view,
    asking() {
      wishes++
      return staying()
    },
    show(view) {
      if (showing() !== view) {
        wishes++
        // What the page before had left to be said is about what was done there, not about what is done since.
        document.querySelector('.msg.arrived')?.remove()
      }
      for (const one of document.querySelectorAll('.view')) one.classList.toggle('on', one.id === `v-${view}`)
      scrollTo(0, 0)
    },
  }
}
