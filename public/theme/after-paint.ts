// For work that can wait until the screen shows the effect of a press.

/** Runs `act` once the next frame is painted. */
export function afterPaint(act: () => void): void {
  requestAnimationFrame(() => void setTimeout(act))
}
