// Shows what an update did to each card, and offers the updated workbooks as downloads.
import { withControlsOff } from '../page/index.ts'
import { download, usDate } from '../session/index.ts'
import { $, counted, draw, html, type Markup } from '../theme/index.ts'
import { page } from './state.ts'

/** What an update did to one card. */
export interface Outcome {
  /** The name of the card's file. */
  name: string
  /** What was written on the card, and what wasn't and why, in sentences. */
  lines: string[]
  state: 'updated' | 'no change' | 'left alone' | 'not saved'
  /** How many calls were added, how many on the card were filled in, and how many were held back because the card may have them already. */
  adds: number
  filled: number
  held: number
  /** How many calls were not written, because the card has no free row for them, or a filter hides their row. */
  unwritten: number
  /** The new workbook, if the person has to download it; else null. */
  out: Uint8Array<ArrayBuffer> | null
}

export const isProblem = ({ state }: Outcome) => state === 'left alone' || state === 'not saved'

/** Says in short what became of a card: "2 added", "left alone". */
function pills({ state, adds, filled }: Outcome): Markup {
  if (state !== 'updated') return html`<span class="pill ${state === 'no change' ? '' : 'bad'}">${state}</span>`
  return html`${adds > 0 && html`<span class="pill good">${adds} added</span>`}
  ${filled > 0 && html`<span class="pill good">${filled} filled in</span>`}`
}

/** The class that colors a line of the report. */
function toneOf(line: string): string {
  if (/^STOP|^NOT saved|could not|no account|no Runsheet/.test(line)) return 'bad'
  return /^HELD|NO ROOM|NOT written/.test(line) ? 'gold' : ''
}

/** Shows what the update did to each card. `visits`: how many calls were read for it, from the day `from` on. */
export function showResult(outcomes: Outcome[], { visits, from }: { visits: number; from: string }): void {
  const territory = $<HTMLSelectElement>('terr').selectedOptions[0]?.text ?? 'Territory'
  $('ran').textContent = `${territory} · ${counted(visits, 'visit')} worked in Fieldhand since ${usDate(from)}.`
  page.OUTS = outcomes.flatMap(({ name, out }) => (out ? [{ name, bytes: out }] : []))
  /** The place of the next updated workbook in `page.OUTS`. */
  let downloads = 0
  draw(
    $('cards'),
    html`${outcomes.map(
      outcome => html`<tr>
        <td><b>${outcome.name}</b><br>${pills(outcome)}</td>
        <td>${outcome.lines.map(line => html`<p class="${toneOf(line)}">${line}</p>`)}</td>
        <td class="n">${outcome.out && html`<button type="button" class="btn" data-out="${downloads++}">Download</button>`}</td>
      </tr>`,
    )}`,
  )
  draw($('totals'), totals(outcomes))
  const all = $('downloadAll')
  all.hidden = page.OUTS.length < 2
  all.textContent = 'Download all updated cards'
  $('result').hidden = false
}

function totals(outcomes: Outcome[]): Markup {
  const sum = (what: 'adds' | 'filled' | 'held' | 'unwritten') =>
    outcomes.reduce((total, outcome) => total + outcome[what], 0)
  const updated = outcomes.filter(({ state }) => state === 'updated').length
  const problems = outcomes.filter(isProblem).length
  const [filled, held, unwritten] = [sum('filled'), sum('held'), sum('unwritten')]
  return html`${counted(updated, 'card')} updated, ${counted(sum('adds'), 'visit')} added${
    filled > 0 && `, ${counted(filled, 'earlier visit')} filled in with parts they were missing`
  }${
    held > 0 && html` · <span class="gold">${held} held beside a hand-written row — check those cards</span>`
  }${unwritten > 0 && html` · <span class="bad">${counted(unwritten, 'visit')} not written</span>`}${
    problems > 0 && html` · <span class="bad">${problems} left alone</span>`
  }`
}

function downloadOne(button: HTMLButtonElement): void {
  const { name, bytes } = page.OUTS[Number(button.dataset['out'])]!
  download(name, new Blob([bytes], { type: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet' }))
  button.textContent = 'Downloaded'
}

const buttons = () => $('cards').querySelectorAll<HTMLButtonElement>('[data-out]')

/** Waits between two downloads: if many come at once, browsers drop some. */
const pauseBetween = () => new Promise(done => setTimeout(done, 450))

async function downloadAll(): Promise<void> {
  const outs = page.OUTS
  for (const button of buttons()) {
    // If another update of cards has begun in the meantime, `page.OUTS` holds its workbooks. Then the remaining workbooks of the earlier update
    // aren't downloaded.
    if (page.OUTS !== outs) return
    downloadOne(button)
    await pauseBetween()
  }
}

export function wireDownloads(): void {
  $('cards').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLButtonElement>('[data-out]')
    if (button) downloadOne(button)
  })
  $('downloadAll').addEventListener('click', async () => {
    await withControlsOff([$<HTMLButtonElement>('downloadAll')], downloadAll)
    $('downloadAll').textContent = 'Download all again'
  })
}
