// What the pages of the van and of the warehouse read from a load ticket alike.

/** How many lines a load ticket was saved with, as its column `notes` says: "12 lines requested". If it has fewer, some were lost. */
export const linesNoted = (notes: string | null): number =>
  Number(/^(\d+) lines? requested/.exec(notes ?? '')?.[1] ?? 0)
