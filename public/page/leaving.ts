// Links that lead away from work which is not saved.

/** A plain press on a link that opens another page here. Every other press leaves this one as it is. */
export function leadsAway(event: MouseEvent, link: HTMLAnchorElement): boolean {
  const isPlain = !event.defaultPrevented && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey && !event.altKey
  const address = link.getAttribute('href') ?? ''
  return isPlain && !!address && !/^(#|javascript:|tel:|mailto:)/i.test(address) && !link.target && !link.hasAttribute('download')
    && link.origin === location.origin
}
