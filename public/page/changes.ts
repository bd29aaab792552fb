// Who shows a part of the page's record draws it anew when it has changed; whoever changed it need not know them.

export interface Changes<What extends string> {
  /** Draws at every change of any of these, in the order in which cards have said so. */
  whenChanged: (what: What[], draw: () => unknown) => void
  /** Comes back when everybody has drawn. */
  changed: (...what: What[]) => Promise<void>
}

export function changes<What extends string>(): Changes<What> {
  const shown: { what: What[]; draw: () => unknown }[] = []
  return {
    whenChanged: (what, draw) => void shown.push({ what, draw }),
    async changed(...what) {
      await Promise.all(shown.filter(one => one.what.some(part => what.includes(part))).map(one => one.draw()))
    },
  }
}
