// Which clicks lead away from a page that may hold unsaved work.

/** The link that a plain click follows to another page of this application; null for every other click. */
export function linkAway(event: MouseEvent): HTMLAnchorElement | null {
  const link = (event.target as Element).closest('a')
  const isPlainClick =
    !event.defaultPrevented &&
    event.button === 0 &&
    !event.ctrlKey &&
    !event.metaKey &&
    !event.shiftKey &&
    !event.altKey
  const address = link?.getAttribute('href') ?? ''
  const leadsAway =
    isPlainClick &&
    !!address &&
    !/^(#|javascript:|tel:|mailto:)/i.test(address) &&
    !link!.target &&
    !link!.hasAttribute('download')
  return leadsAway && link!.origin === location.origin ? link : null
}
