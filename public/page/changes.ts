// Redraws what shows a part of the page's record when that part changes. The code that changes it needn't know who shows it.

export interface Changes<What extends string> {
  /** Calls `draw` whenever one of these parts changes. What registered first is drawn first. */
  whenChanged: (what: What[], draw: () => unknown) => void
  /** Says that these parts have changed. Resolves when everything that shows them is drawn. */
  changed: (...what: What[]) => Promise<void>
}

/** Makes the two functions for one page. `What`: the parts of its record. */
export function changes<What extends string>(): Changes<What> {
  const registered: { what: What[]; draw: () => unknown }[] = []
  return {
    whenChanged: (what, draw) => void registered.push({ what, draw }),
    async changed(...what) {
      await Promise.all(registered.filter(one => one.what.some(part => what.includes(part))).map(one => one.draw()))
    },
  }
}
