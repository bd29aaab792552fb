// The dialog behind the button "+ New product". The product can get prices on several lists at once.
import { saveRows, whyNot } from '../../data/index.ts'
import { boxOf, client, tell, whyUnreadIn, withButtonOff } from '../../page/index.ts'
import { closeModal, numberIn, openModal, rnToday } from '../../session/index.ts'
import { $, draw, html, rnSay, type Markup } from '../../theme/index.ts'
import { selectProduct } from '../detail/select.ts'
import { caseSize, textOrNull } from '../detail/typed.ts'
import { isCatalogueWhole, readCatalogue } from '../load.ts'
import { addRows, priceRow, type PriceAndSpiffs } from '../prices.ts'
import { changed, page, type PriceList, type Product } from '../state.ts'
import { anyTwins, productMeantBy, takenBy, twinsOf } from './names.ts'

/** The box of the dialog for a column of the product. */
const box = (column: string) => boxOf(`np_${column}`)
const say = (message: string) => tell('npMsg', message)

/** The new product's id, made when the dialog opens: pressed again after a lost answer, the button makes no second product. */
let id = ''
/** The product as this dialog has saved it. If its prices fail, the next press writes only what was changed since. */
let sent: Partial<Product> | null = null
/**
 * All start dates with which this dialog has sent prices. If no answer came, the prices may be on file. If somebody then changes the date, the next
 * save deletes those of the old date.
 */
let sentDays = new Set<string>()

async function open(): Promise<void> {
  if (!(await isCatalogueWhole())) return
  if (!page.LISTS.length) return rnSay('Make a price list first', 'There is nothing to price against yet.')
  id = crypto.randomUUID()
  sent = null
  sentDays = new Set()
  for (const column of ['part_no', 'part_short', 'description', 'category', 'size', 'case_qty']) box(column).value = ''
  box('from').value = rnToday()
  warn()
  say('')
  drawNewLists()
  openModal('productDialog', box('part_no'))
}

function drawNewLists(): void {
  const hasOemList = page.LISTS.some(list => list.oem)
  const cell = (mark: string, label: string) =>
    html`<td class="n"><input class="num" data-${mark} data-number inputmode="decimal" min="0" aria-label="${label}"></td>`
  const spiffCells = ({ name, oem }: PriceList) =>
    oem ? [cell('adv', `Advisor spiff on ${name}`), cell('tech', `Tech spiff on ${name}`)] : html`<td></td><td></td>`
  draw(
    $('npLists'),
    html`
    <thead><tr><th>Price sheet</th><th class="n">Price</th>${
      hasOemList && html`<th class="n">Advisor</th><th class="n">Tech</th>`
    }</tr></thead>
    <tbody>${page.LISTS.map(
      list => html`<tr data-list="${list.id}">
      <td>${list.name}</td>${cell('price', `Price on ${list.name}`)}${hasOemList && spiffCells(list)}</tr>`,
    )}</tbody>`,
  )
}

/** Warns when the part number or the short number comes close to another product's. The product can be made all the same. */
function warn(): void {
  const otherProducts = page.PRODUCTS.filter(product => product.id !== id)
  const part = box('part_no').value.trim()
  const shortNumber = box('part_short').value.trim()
  const lines: Markup[] = []
  const sameNumbered = part && takenBy(otherProducts, part)
  // The products with the typed part number, leading zeros aside.
  const twins = part ? twinsOf(otherProducts, part) : []
  if (sameNumbered) lines.push(html`<b>${sameNumbered.part_no}</b> already exists — that exact number is taken.`)
  else if (twins.length) {
    // Two other products that differ only in leading zeros, as an example.
    const pair = anyTwins(otherProducts)
    const names = twins.map((twin, i) => html`${i > 0 && ', '}<b>${twin.part_no}</b>`)
    const example = pair && html` — ${pair[0].part_no} and ${pair[1].part_no} are two products —`
    lines.push(
      html`Zero-stripped twin of ${names}. That is allowed, and sometimes correct${
        example
      } but part matching will only ever answer on the exact spelling.`,
    )
  }
  // The product that the short number leads to already.
  const meant = shortNumber && productMeantBy(otherProducts, shortNumber)
  if (meant) {
    const whyMeant = takenBy([meant], shortNumber)
      ? 'That is its own part number, so it still finds that product'
      : 'Products can share it: it finds the first of them by part number'
    lines.push(
      html`<b>${shortNumber}</b> already resolves to <b>${meant.part_no}</b>. ${
        whyMeant
      }. With other leading zeros it finds nothing.`,
    )
  }
  draw($('npWarn'), html`${lines.map(line => html`<p>${line}</p>`)}`)
}

/**
 * The typed prices, as rows for `saveRows`. For each earlier start date (`sentDays`) there is a row without figures, which deletes what was saved.
 */
const typedPrices = (from: string) =>
  [...$('npLists').querySelectorAll<HTMLElement>('tbody tr')].flatMap(line => {
    const product = { id, distributor_id: page.ME!.distributor_id! }
    const typed = ['price', 'adv', 'tech'].map(mark =>
      numberIn(line.querySelector<HTMLInputElement>(`[data-${mark}]`)?.value ?? ''),
    ) as PriceAndSpiffs
    const priceFrom = (day: string) =>
      priceRow(line.dataset.list!, product, day, day === from ? typed : [null, null, null])
    return [...sentDays.add(from)].map(priceFrom)
  })

async function create(): Promise<void> {
  const part_no = box('part_no').value.trim()
  const startDate = box('from').value
  if (!part_no) return say('A part number is what identifies it.')
  if (
    takenBy(
      page.PRODUCTS.filter(product => product.id !== id),
      part_no,
    )
  )
    return say('That exact part number already exists.')
  if (!startDate) return say('When does the price start? Today is fine.')
  const unread = whyUnreadIn('#productDialog')
  if (unread) return say(unread)
  const prices = typedPrices(startDate)
  say('Creating…')
  const problem = await withButtonOff('npCreate', null, () => write(part_no, prices))
  if (problem) return say(problem)
  closeModal('productDialog')
  await readCatalogue()
  await selectProduct(id)
}

/** Saves the product, then its prices. Answers what went wrong, or null. */
async function write(part_no: string, prices: ReturnType<typeof typedPrices>): Promise<string | null> {
  const text = (column: string) => textOrNull(box(column).value)
  const now = {
    part_no,
    part_short: text('part_short'),
    description: text('description'),
    category: text('category'),
    kind: box('kind').value || 'product',
    size: text('size'),
    case_qty: caseSize(box('case_qty').value),
  }
  // What the product's row also gets, but only when it is first made.
  const rest = { distributor_id: page.ME!.distributor_id!, is_kit: false }
  const made = await saveRows(client, 'rn_products', [{ key: { id }, now, known: sent, rest }])
  if (made.error) return whyNot('Failed', made.error.message)
  sent = now
  const product = made.data![0] ?? page.PRODUCTS.find(one => one.id === id)!
  const priced = await saveRows(client, 'rn_price_list_items', prices)
  addRows(page.MEMBERSHIP, priced.data ?? [])
  addProduct(product)
  void changed('products')
  return (
    priced.error && `Product created, but the prices failed: ${priced.error.message}. Add them from the detail panel.`
  )
}

/** Puts the new product into the list, which is in the order of part numbers. If an earlier try has put it there already, it is replaced. */
function addProduct(product: Product): void {
  const others = page.PRODUCTS.filter(other => other.id !== product.id)
  const after = others.findIndex(other => other.part_no > product.part_no)
  readCatalogue.outdate()
  page.PRODUCTS = others.toSpliced(after < 0 ? others.length : after, 0, product)
}

export function wireNewProduct(): void {
  $('newProduct').addEventListener('click', () => void open())
  $('npCreate').addEventListener('click', () => void create())
  for (const column of ['part_no', 'part_short']) box(column).addEventListener('input', warn)
  $('npLists').addEventListener('input', event => {
    const line = (event.target as Element).closest('tr')!
    line.classList.toggle('set', !!line.querySelector<HTMLInputElement>('[data-price]')!.value)
  })
}
