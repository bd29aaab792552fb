// The five figures of a service that a store sets itself, such as its retail price. Two cards have boxes for them.
import { sayValueNow, SEE_LATER, tellsOutcome, TYPE_AGAIN, whyNot } from '../../data/index.ts'
import { client, tell, whyNoNumber, type Tone } from '../../page/index.ts'
import { money, numberIn, rnToday, toCents } from '../../session/index.ts'
import { assign, html, type Markup } from '../../theme/index.ts'
import { usD } from '../formats.ts'
import { loadLines, loadSpans } from './read.ts'
import { lineOf, type Edit, type Line } from './state.ts'
import { boxClasses, keepsText, saveBox, shownIn } from './typed.ts'

export type Field = 'retail_price' | 'additional_parts' | 'labor_rate' | 'labor_time' | 'labor_price'

/** A figure that a store sets itself: what it is called, and in which columns a line of the shelf has it. */
interface FieldFacts {
  label: string
  /** What a message calls the figure. */
  words: string
  /** The column with the store's own figure. */
  own: keyof Line
  /** The column with the figure that applies: the store's own or, if the store has set none, the one that is worked out. */
  inForce?: keyof Line
}

export const fields: Record<Field, FieldFacts> = {
  retail_price: { label: 'Retail $', words: 'the retail', own: 'retail_price', inForce: 'retail_parts' },
  additional_parts: { label: "Add'l parts $", words: 'additional parts', own: 'additional_parts' },
  labor_rate: {
    label: 'Labor $/hr',
    words: 'the labour rate',
    own: 'labor_rate_line',
    inForce: 'labor_rate_in_force',
  },
  labor_time: { label: 'Time (hrs)', words: 'the time', own: 'labor_time' },
  labor_price: { label: 'Labor $', words: 'the labour dollars', own: 'labor_price', inForce: 'labor_charge' },
}

/** The figure in a column of the line; null if there is none, or no such line. */
const figureOf = (line: Line | undefined, key: keyof Line | undefined): number | null =>
  (key && (line?.[key] as number | null | undefined)) ?? null
/** The store's own figure as its box shows it; empty if the store has set none. */
const storedIn = (line: Line | undefined, field: Field): string => String(figureOf(line, fields[field].own) ?? '')

/**
 * The values that the database may hold for each box: the one that the person has seen and, after a save without an answer, also the one that was
 * sent. A save is refused if the database holds any other value.
 */
const possibleValues = new Map<string, (number | null)[]>()

function wasWords(field: Field, { at, from }: Edit): string {
  const before = from === null ? 'blank' : field === 'labor_time' ? String(from) : money(from)
  return `You changed this ${usD(rnToday(at))} — was ${before}`
}

/** The box for a part's figure. Two cards have such a box, with the same name, and what was typed last in either of them counts. */
export function lineBox(part: string, field: Field): Markup {
  const line = lineOf(part)
  const name = `${field} ${part}`
  const inForce = figureOf(line, fields[field].inForce)
  /** Who has changed the figure for the store, when, and what it was before; undefined if nobody has. */
  const edit = line?.shop_edits?.[field]
  if (!keepsText(name)) possibleValues.set(name, [figureOf(line, fields[field].own)])
  return html`<input data-number class="${boxClasses(name)}${edit && ' shopedit'}" name="${name}" value="${shownIn(name, storedIn(line, field))}"
    min="0" step="${field === 'labor_time' ? 0.1 : 0.01}" placeholder="${inForce ? toCents(inForce).toFixed(2) : ''}" inputmode="decimal" autocomplete="off"
    aria-label="${fields[field].label}, ${part}" title="${edit && wasWords(field, edit)}">`
}

/** The database's answer to a save. */
interface Outcome {
  /** The figures that somebody else has changed since the box was filled. If there are any, nothing was written. */
  others?: Partial<Record<Field, number | null>>
  /** The names of the figures that the save has changed. */
  changed: string[]
  /** For each figure (`Field`) that differs from the rep's: who has changed it, when, and what it was before. */
  edits: Record<string, Edit | undefined> | null
  /** The first day that the new figure applies to. */
  effective_from: string | null
}

function savedWords(part: string, field: Field, isMoved: boolean, { edits, effective_from }: Outcome): string {
  const saved = `Saved ${fields[field].words} on ${part}`
  if (!isMoved) return `${part}: nothing changed.`
  return edits?.[field]
    ? `${saved}, applying from ${usD(effective_from)}. Your rep sees it marked on the account.`
    : `${saved} — back to what your rep had, so the mark is off.`
}

/**
 * Saves the figure in a box. `place`: where to say what became of it. `dateBeside` answers the first day that the change applies to: blank for today,
 * and null once the page shows no date for this part any more.
 */
export function saveLine(box: HTMLInputElement, place: () => string, dateBeside: () => string | null = () => ''): void {
  const { name } = box
  let from = dateBeside()
  const [field, ...rest] = name.split(' ') as [Field, ...string[]]
  const part = rest.join(' ')
  /** Whether an earlier save got no answer, and may have changed the figure. */
  let isUnheard = false
  const say = (words: string, tone?: Tone) => tell(place(), words, tone)
  saveBox(box, async (text, noteSaved) => {
    const unread = whyNoNumber(`${fields[field].label} of ${part}`, text, 0)
    if (unread) return say(unread)
    const figure = numberIn(text)
    const line = lineOf(part)
    if (!line) {
      noteSaved()
      return say('That part is not on your shelf.')
    }
    /** The value to send for each of the five figures: the typed one, and the other four as they stand. */
    const toSend = (one: Field) => (one === field ? figure : figureOf(line, fields[one].own)) as number
    // The database refuses a mistyped year. When the figure is sent again, the date may have been corrected.
    if (from && from < '1900') from = dateBeside() ?? from
    /** The values that the database may hold before this save. */
    const before = possibleValues.get(name) ?? []
    const answer = await client.rpc('rn_my_account_line_set', {
      p_part_no: part,
      p_retail_price: toSend('retail_price'),
      p_additional_parts: toSend('additional_parts'),
      p_labor_rate: toSend('labor_rate'),
      p_labor_time: toSend('labor_time'),
      p_labor_price: toSend('labor_price'),
      p_effective_from: (from || null) as string,
      p_seen: { [field]: before },
    })
    if (!tellsOutcome(answer)) {
      isUnheard = true
      possibleValues.set(name, [...before, figure])
    }
    if (answer.error) return say(whyNot('Not saved', answer.error.message, SEE_LATER))
    noteSaved()
    const outcome = answer.data as unknown as Outcome
    /** What the database has now: the typed figure, or the one of somebody else. */
    const storedFigure = outcome.others ? outcome.others[field]! : figure
    // The new figure is noted in the price list right away, because reading the list again may fail.
    assign(line, { [fields[field].own]: storedFigure })
    possibleValues.set(name, [storedFigure])
    if (outcome.others && box.value.trim() === text) box.value = storedIn(line, field)
    await Promise.all([loadLines(), loadSpans()])
    if (outcome.others)
      return say(
        `This has changed since you opened it: ${sayValueNow(`${fields[field].words} on ${part}`, storedFigure)}. ${TYPE_AGAIN}`,
      )
    say(savedWords(part, field, isUnheard || outcome.changed.length > 0, outcome), 'ok')
  })
}
