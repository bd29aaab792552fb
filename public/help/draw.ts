// Draws a guide: on the screen its contents beside its sections, on paper a handout.
import { $, assign, draw, html, type Markup } from '../theme/index.ts'
import { GUIDES } from './guides.ts'
import type { Section } from './guide.ts'
import { page } from './state.ts'
import { isDone, tick } from './ticks.ts'

/** The sections of the guide that is shown. */
const sections = () => GUIDES[page.ROLE]!.sections

/** The address of the page that a section is about. */
function linkTo({ page: to, t }: Section): string {
  const territory = t && page.ME?.territory_id
  return territory ? `${to}${to.includes('?') ? '&' : '?'}t=${encodeURIComponent(territory)}` : to
}

const numberOrTick = (section: Section, i: number) => (isDone(section.id) ? '✓' : String(i + 1))

const contentsEntry = (section: Section, i: number): Markup =>
  html`<a href="#${section.id}" class="${isDone(section.id) && 'done'}"><span>${numberOrTick(section, i)}</span> ${section.h}</a>`

/** The address of a picture. The pictures' folder lies beside this script, and not beside the page. */
const addressOf = (img: string) => import.meta.resolve(`./help/${img}.jpg`)

const pictureHtml = ({ img, cap, h }: Section): Markup | false =>
  !!img &&
  html`<figure><button type="button" data-enlarge="${addressOf(img)}" aria-label="Enlarge: ${cap ?? h}">
    <img src="${addressOf(img)}" alt="${cap ?? h}" width="1180" height="820" loading="lazy"></button>
    <figcaption>${cap} <span class="muted noprint">Names and figures in the pictures are samples. Tap to enlarge.</span></figcaption></figure>`

const sectionHtml = (section: Section, i: number): Markup => html`
  <section id="${section.id}" class="card${isDone(section.id) && ' done'}">
    <h2>${i + 1}. ${section.h}</h2>
    <p class="where">Where: <b>${section.tab}</b> <a class="noprint" href="${linkTo(section)}">open it ›</a></p>
    ${pictureHtml(section)}
    <ol>${section.steps.map(step => html`<li>${step}</li>`)}</ol>
    ${!!section.know && html`<aside><h3>Good to know</h3><ul>${section.know.map(note => html`<li>${note}</li>`)}</ul></aside>`}
    <label class="tick"><input type="checkbox" data-section="${section.id}"${isDone(section.id) && html` checked`}> <span>I have done this on a real screen</span></label>
  </section>`

function drawProgress(): void {
  const total = sections().length
  const done = sections().filter(({ id }) => isDone(id)).length
  assign($<HTMLProgressElement>('bar'), { max: total, value: done })
  $('done').textContent =
    done === total
      ? `All ${total} sections done. The ticks are kept on this device.`
      : `${done} of ${total} sections done. Tick one once you have done it for real; the ticks are kept on this device.`
}

export function drawGuide(): void {
  const { name, intro } = GUIDES[page.ROLE]!
  $('title').textContent = `Help & training — ${name}`
  $('intro').textContent = intro
  draw($('contents'), html`${sections().map(contentsEntry)}`)
  draw($('sections'), html`${sections().map(sectionHtml)}`)
  $('progress').hidden = $('print').hidden = false
  drawProgress()
}

/** Marks a section as done, or not. The mark follows the box, even on a device that can't keep it. */
function onTick(box: HTMLInputElement): void {
  const id = box.dataset.section!
  tick(id, box.checked)
  $(id).classList.toggle('done', box.checked)
  const i = sections().findIndex(section => section.id === id)
  const entry = $('contents').children[i]!
  entry.classList.toggle('done', box.checked)
  entry.querySelector('span')!.textContent = box.checked ? '✓' : String(i + 1)
  drawProgress()
}

export function wireTicks(): void {
  $('sections').addEventListener('change', ({ target }) => onTick(target as HTMLInputElement))
}
