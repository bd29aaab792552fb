// The views of a page, of which one shows.

export interface Views<View extends string> {
  show: (view: View) => void
  isShowing: (view: View) => boolean
  /** The view that shows; undefined when the card that refuses access (`noAccess`) has replaced the views. */
  showing: () => View | undefined
  /**
   * Call it when somebody asks for a view whose data has to be read first. Answers a function that tells whether they have asked for nothing else
   * since.
   */
  asking: () => () => boolean
  /** Answers a function that tells whether the person has stayed on this view since, and has asked for no other. */
  staying: () => () => boolean
}

/** Waits for a view's reads, but not for long: after that the view is shown, and fills as they come in. */
export const waitBriefly = (reads: Promise<unknown>): Promise<unknown> =>
  Promise.race([reads.catch(() => {}), new Promise(done => setTimeout(done, 1500))])

export function views<View extends string>(): Views<View> {
  // How often somebody has asked for a view, or gone to another one.
  let timesAsked = 0
  const showing = () => document.querySelector('.view.on')?.id.slice('v-'.length) as View | undefined
  const staying = () => {
    const mine = timesAsked
    return () => mine === timesAsked
  }
  return {
    showing,
    staying,
    isShowing: view => showing() === view,
    asking() {
      timesAsked++
      return staying()
    },
    show(view) {
      if (showing() !== view) {
        timesAsked++
        // The message from the previous page is about what was done there. It goes once the person moves on.
        document.querySelector('.msg.arrived')?.remove()
      }
      for (const one of document.querySelectorAll('.view')) one.classList.toggle('on', one.id === `v-${view}`)
      scrollTo(0, 0)
    },
  }
}
