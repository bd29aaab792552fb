// Trees whose branches open and shut. Which ones are open is kept until the page is left.
import { html, type Markup } from '../theme/index.ts'

/** The ids of the open branches. */
const TREE_OPEN = new Set<string>()

/** One branch. `head` and `count` always show, `body` only while the branch is open. */
export function treeNode(id: string, cls: string, head: Markup | string, count: string, body: Markup): Markup {
  const open = TREE_OPEN.has(id)
  return html`<div class="node ${cls}${!open && ' shut'}" data-node="${id}">
    <div class="tog">
      <button type="button" class="turn" aria-expanded="${open ? 'true' : 'false'}" aria-labelledby="node-${id}"></button>
      <span id="node-${id}" class="of">${head}</span> ${count && html`<span class="count">${count}</span>`}
    </div>
    <div class="inside">${body}</div>
  </div>`
}

/** Notes that a branch was opened or shut. */
function treeToggle(id: string): void {
  if (!TREE_OPEN.delete(id)) TREE_OPEN.add(id)
}

const nodesIn = (host: Element) => [...host.querySelectorAll<HTMLElement>('.node')]

function toggleNode(node: HTMLElement): void {
  treeToggle(node.dataset.node!)
  const shut = node.classList.toggle('shut')
  node.querySelector('.turn')!.setAttribute('aria-expanded', String(!shut))
}

const shutIn = (host: Element) => nodesIn(host).filter(node => node.matches('.shut'))

/** Opens every branch of a tree, or shuts them all when none is shut. */
export function toggleAll(host: Element): void {
  const shut = shutIn(host)
  for (const node of shut.length ? shut : nodesIn(host)) toggleNode(node)
}

/** The words on the button that calls `toggleAll`: what it would do now. */
export const toggleAllWords = (host: Element): string => (shutIn(host).length ? 'Expand all' : 'Collapse all')

/** A tap on a heading opens or shuts its branch, unless it hits a link or button in the heading. */
export function wireTree(host: HTMLElement): void {
  host.addEventListener('click', event => {
    const pressed = event.target as Element
    const head = pressed.closest('.tog')
    if (head && !pressed.closest('a, button:not(.turn), input')) toggleNode(head.parentElement!)
  })
}
