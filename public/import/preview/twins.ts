// New part numbers that differ from one on file only by leading zeros, or that are the short number of one. They may mean that part, or be parts of
// their own: the page asks.
import { counted, html, type Markup } from '../../theme/index.ts'
import { page } from '../state.ts'
import type { Parsed } from '../workbook/read.ts'
import type { Spelled } from '../workbook/spelling.ts'

/** The new part numbers for which nobody has chosen yet whether they mean a part on file. */
export const unchosenTwins = ({ notes: { twins } }: Parsed): string[] =>
  [...twins.keys()].filter(written => !page.MEANT.has(written))

/** Takes each new number for the part on file that it may mean. If it may mean several, somebody has to choose. */
export function chooseOnFile({ notes: { twins } }: Parsed): void {
  for (const [written, [twin, ...others]] of twins) if (!others.length) page.MEANT.set(written, twin!.part_no)
}

/** A new part number, with a box in which somebody chooses what it means. `twins`: the parts on file that it resembles. */
function lineOf([written, twins]: [string, Spelled[]], i: number): Markup {
  /** The part on file that was chosen, or the number itself if it is a new part; undefined until somebody chooses. */
  const choice = page.MEANT.get(written)
  const option = (part: string, words: string) =>
    html`<option value="${part}"${part === choice && html` selected`}>${words}</option>`
  return html`<li><b>${written}</b>
    <select id="twin${i}" data-twin="${written}" aria-label="What ${written} is" autocomplete="off"><option value="">— say which —</option>${twins.map(
      ({ part_no, description }) => option(part_no, `is ${[part_no, description].filter(Boolean).join(' — ')}`),
    )}${option(written, 'is a new part')}</select></li>`
}

export function askTwins(parsed: Parsed): Markup | false {
  const twins = [...parsed.notes.twins]
  if (!twins.length) return false
  const [are, they] = twins.length === 1 ? ['is', 'it is'] : ['are', 'they are']
  return html`<div class="twins">
    <p class="gold"><b>${counted(twins.length, 'part number')} ${are} new, but may be on file</b>, with other zeros or as a short number.
      Say which ${they}.</p>
    ${twins.length > 1 && html`<button type="button" id="allOnFile" class="btn sm">All are on file</button>`}
    <ul>${twins.map(lineOf)}</ul></div>`
}
