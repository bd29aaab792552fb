// What may wait until the press that led to it shows.

/** Runs it once the next frame is out. */
export function afterPaint(act: () => void): void {
  requestAnimationFrame(() => void setTimeout(act))
}
