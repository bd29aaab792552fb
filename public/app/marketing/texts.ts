// The forms for what the distributor tells its stores: two cards on their page, and the e-mail after a visit.
import { isLive, whyNot, type Row } from '../../data/index.ts'
import { client, fillTogether, newest, readForm, saveForm, tell, type Tone } from '../../page/index.ts'
import { rnIsAdmin, usDayAt } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { textOrNull } from '../settings/values.ts'
import { changed, page, whenChanged } from '../state.ts'
import { isEmpty, savedWords, SHOP_SLOTS, withoutDefault, type ShopText, type TextSlot } from './slots.ts'

/** The id of a text's form. */
const formOf = ({ key }: TextSlot) => `shop-${key}`
/** The names of the boxes on a text's form. Only the e-mail has a default wording (`shipped`), and it has no link. */
const boxNames = ({ shipped }: TextSlot) => ['title', 'body', ...(shipped ? [] : ['link_url', 'link_label'])]

/** The stored rows that the forms were filled from, by the text's `slot`, such as `newsletter`; undefined for a text that had no row. */
const onFile = new Map<string, Row<'rn_shop_cards'> | undefined>()
/** The `slot` of each text that was on file at the last reading, such as `newsletter`; null when the texts could not be read. */
let lastRead: Set<string> | null = null

/** The boxes for the e-mail after a visit. */
const mailFields = html`
  <label class="f wide">Subject <input name="title" autocomplete="off"></label>
  <label class="f wide">Message <textarea name="body" rows="12"></textarea></label>`

/** The boxes for a card on the stores' own page. */
const cardFields = html`
  <label class="f wide">Title <input name="title" autocomplete="off" placeholder="what the card is headed"></label>
  <label class="f wide">Body <textarea name="body" rows="5" placeholder="the text of the card"></textarea></label>
  <label class="f">Link <input name="link_url" type="url" autocomplete="off" placeholder="https://"></label>
  <label class="f">Link reads <input name="link_label" autocomplete="off" placeholder="what the button says"></label>`

const startOverButton = html`<button type="button" class="btn" data-shipped
  title="Put the shipped wording back in the boxes; nothing changes until you save">Start from the default</button>`

function formHtml(slot: TextSlot): Markup {
  const { key, heading, about, shipped } = slot
  // The id of the form.
  const form = formOf(slot)
  const mayWrite = rnIsAdmin(page.ME?.role)
  const save = html`<button type="submit" id="${form}Save" class="btn go">Save ${heading.toLowerCase()}</button>`
  const readOnlyNote = html`<span class="muted">A distributor admin writes these.</span>`
  const acts = mayWrite ? html`${save} ${shipped && startOverButton}` : readOnlyNote
  return html`<form id="${form}" class="card" data-slot="${key}" novalidate>
    <div class="head"><h2>${heading}</h2><p class="sub">${about}</p></div>
    <fieldset${!mayWrite && html` disabled`}><div class="fields">${shipped ? mailFields : cardFields}</div></fieldset>
    <div class="row">${acts} <span class="stands muted"></span></div>
  </form>`
}

function savedWhenWords({ shipped }: TextSlot, row: Row<'rn_shop_cards'> | undefined): string {
  if (row) return `Last saved ${usDayAt(row.updated_at)}`
  if (shipped) return 'This is the default wording — reps send it as it stands until you change it here.'
  return 'Not written yet — the store reads “Coming soon.” there.'
}

const readTexts = async () => client.from('rn_shop_cards').select('*')

const loadTexts = newest(readTexts, answer => {
  $('shopCards').before($('shopMsg'))
  tell('shopMsg', answer.error?.message ?? '')
  lastRead = answer.data && new Set(answer.data.map(({ slot }) => slot))
  if (answer.error) return false
  // The forms are drawn only once: drawn again, they would lose what somebody is typing.
  if (!$('shopCards').hasChildNodes()) draw($('shopCards'), html`${SHOP_SLOTS.map(formHtml)}`)
  for (const slot of SHOP_SLOTS) {
    const row = answer.data.find(one => one.slot === slot.key)
    $(formOf(slot)).querySelector('.stands')!.textContent = savedWhenWords(slot, row)
    const { shipped } = slot
    const text = {
      title: row?.title || shipped?.subject || '',
      body: row?.body || shipped?.body || '',
      ...(!shipped && { link_url: row?.link_url ?? '', link_label: row?.link_label ?? '' }),
    }
    // The form is filled as a whole or not at all: somebody who is typing the title would not notice that the text below it has changed.
    fillTogether(formOf(slot), text, () => onFile.set(slot.key, row))
  }
  countTexts.outdate()
  void noteTextCount(answer.data)
  return isLive(answer)
})

/** Reads how many texts are written, for the tile on the distributor's Home. The texts themselves are not needed there. */
const countTexts = newest(
  async () => client.from('rn_shop_cards').select('slot'),
  async answer => {
    if (answer.data) await noteTextCount(answer.data)
    return isLive(answer)
  },
)

/** Notes how many of the texts the distributor has written, for the tile on its Home. */
function noteTextCount(written: { slot: string }[]): Promise<void> {
  page.TEXTS = new Set(written.map(({ slot }) => slot)).size
  return changed('texts')
}

/** The view has only one message line. It is moved into the form that the message is about. */
function tellInForm(slot: TextSlot, message: string, tone: Tone = 'ok'): void {
  $(formOf(slot)).querySelector('.row')!.append($('shopMsg'))
  tell('shopMsg', message, tone)
}

function trimmedText(typed: Record<string, unknown>): ShopText {
  const trimmed = (name: string) => ((typed[name] ?? '') as string).trim()
  return {
    title: trimmed('title'),
    body: trimmed('body'),
    link_url: trimmed('link_url'),
    link_label: trimmed('link_label'),
  }
}

/** The typed text as database columns. Default wording is saved as blank, unless the stored row has it already, as rows of earlier versions do. */
function columnsOf(slot: TextSlot, typed: Record<string, unknown>) {
  const [text, row] = [trimmedText(typed), onFile.get(slot.key)]
  // The text as it is saved: default wording is left blank.
  const own = withoutDefault(slot, text)
  for (const name of ['title', 'body'] as const) if (row?.[name]?.trim() === text[name]) own[name] = text[name]
  return textOrNull({ ...own })
}

async function save(key: string): Promise<void> {
  const slot = SHOP_SLOTS.find(one => one.key === key)!
  // The id of the form.
  const form = formOf(slot)
  const typed = readForm(form, boxNames(slot))
  const text = trimmedText(typed)
  if (text.link_url && !/^https?:\/\//i.test(text.link_url)) {
    return tellInForm(slot, 'The link needs to start with http:// or https://', 'bad')
  }
  const problem = await saveForm(form, {
    table: 'rn_shop_cards',
    key: { distributor_id: page.ME!.distributor_id!, slot: key },
    typed,
    columnsOf: given => columnsOf(slot, given),
    known: onFile.get(key) && {},
    // Neither an empty text nor the default wording has a row in the database.
    needsNoRow: given => isEmpty(withoutDefault(slot, trimmedText(given))),
  })
  await loadTexts()
  if (problem !== null) return tellInForm(slot, whyNot('Not saved', problem), 'bad')
  // The message tells what is on file now, not what the form shows: pressing Save on an unchanged form doesn't bring back a text that somebody else
  // has cleared.
  tellInForm(slot, savedWords(slot, text, lastRead?.has(key) ?? !isEmpty(withoutDefault(slot, text))))
}

/** Puts the default wording back into the boxes. Nothing is saved yet. */
function startFromShipped(form: HTMLFormElement): void {
  const slot = SHOP_SLOTS.find(({ key }) => key === form.dataset.slot)!
  form.querySelector('input')!.value = slot.shipped!.subject
  form.querySelector('textarea')!.value = slot.shipped!.body
  tellInForm(slot, 'The default wording is back in the boxes — press Save to use it.')
}

/** The forms for the two cards on the stores' page, and for the e-mail after a visit. */
export const storeTexts: HomeCard = {
  view: 'orgshop',
  load: () => loadTexts(),
  wire() {
    whenChanged(['distributor'], () => void countTexts())
    $('shopCards').addEventListener('submit', event => {
      event.preventDefault()
      void save((event.target as HTMLElement).dataset.slot!)
    })
    $('shopCards').addEventListener('click', event => {
      const button = (event.target as Element).closest('[data-shipped]')
      if (button) startFromShipped(button.closest('form')!)
    })
  },
}
