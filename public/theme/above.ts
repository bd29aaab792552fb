// Bars that tell how things stand show over everything that lies over the page, also over what opens later.
const bars: HTMLElement[] = []

export function layAbove(bar: HTMLElement): void {
  bar.popover = 'manual'
  document.body.append(bar)
  bar.showPopover()
  bars.push(bar)
}

/** Of what lies over the page the last one shown is on top. */
export function raiseBars(): void {
  for (const bar of bars) {
    if (!bar.isConnected) continue
    bar.hidePopover()
    bar.showPopover()
  }
}
