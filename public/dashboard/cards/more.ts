// The button that unfolds the cards that people need only now and then.
import { $ } from '../../theme/index.ts'
import { whenChanged } from '../state.ts'
import { drawTurnedIn } from './turned-in.ts'

const label = 'Check-ins turned in, and sold versus restocked ›'

export function wireMore(): void {
  $('moreBtn').textContent = label
  $('moreBtn').addEventListener('click', () => {
    const body = $('moreBody')
    body.hidden = !body.hidden
    $('moreBtn').ariaExpanded = String(!body.hidden)
    $('moreBtn').textContent = body.hidden ? label : `${label.slice(0, -1)}‹ hide`
    drawTurnedIn()
  })
  whenChanged(['period'], () => {
    $('more').hidden = false
  })
}
