// Status bars, such as the load bar, show above everything, also above dialogs that open later.
const bars: HTMLElement[] = []

export function showAboveAll(bar: HTMLElement): void {
  bar.popover = 'manual'
  document.body.append(bar)
  bar.showPopover()
  bars.push(bar)
}

/** Call it when a dialog has opened: the browser puts on top what was shown last, so the bars are shown again. */
export function raiseBars(): void {
  for (const bar of bars) {
    if (!bar.isConnected) continue
    bar.hidePopover()
    bar.showPopover()
  }
}
