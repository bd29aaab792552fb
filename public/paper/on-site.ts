// Draws the list for the yearly check of each store: which machines on loan are really there.
import { html, type Markup } from '../theme/index.ts'
import { cityLine, framed, gap, legalName, mono, party, type Letterhead } from './letterhead.ts'
import { rnpDate, rnpMoney } from './words.ts'

type Text = string | null | undefined

/** A store with the machines that it has on loan. */
export interface OnSite {
  territory: string
  /** The store's name. */
  name: string
  account_no?: Text
  address?: Text
  city?: Text
  state?: Text
  postal_code?: Text
  /** What all machines at the store cost together. */
  cost: number
  machines: {
    part_no: string
    description: string | null
    serial_no: string | null
    placed_on: string | null
    cost: number | null
  }[]
}

const title = 'EQUIPMENT ON SITE'

const foot = (rows: [label: string, value: unknown][]) =>
  html`<table class="foot"><tbody>${rows.map(
    ([label, value]) => html`<tr><td class="lbl">${label}:</td><td class="num">${value}</td></tr>`,
  )}</tbody></table>`

/** Two things to be filled in by hand, one below the other. */
const blanksToFill = (over: string, under: string) =>
  html`<div>${over}: <span class="rule"></span><div>${under}:</div></div>`

/** One store's sheet: its machines, each with a box to tick if it is there. */
const storeSheet = (store: OnSite, dist: Letterhead, today: string): Markup =>
  framed(
    {
      title,
      fields: [
        ['As of', rnpDate(today)],
        ['Territory', store.territory],
        ['Account No', mono(store.account_no)],
      ],
      parties: [
        party('Equipment placed with', [
          store.name,
          store.address,
          cityLine(store.city, store.state, store.postal_code),
        ]),
      ],
    },
    dist,
    html`<table class="lines">
      <thead>
        <tr class="again"><td colspan="6"><b>${title}</b> ${store.name} · continued</td></tr>
        <tr><th>Items</th><td></td><th>Serial No.</th><th>Date</th><th class="num">Cost</th><th class="num">Present</th></tr>
      </thead>
      <tbody>${store.machines.map(
        ({ part_no, description, serial_no, placed_on, cost }) => html`<tr>
          <td>${mono(part_no)}</td><td>${description}</td><td>${mono(serial_no || '—')}</td><td>${mono(rnpDate(placed_on))}</td>
          <td class="num">${cost === null ? gap('no cost') : rnpMoney(cost)}</td><td class="num"><span class="present"></span></td></tr>`,
      )}</tbody></table>
    ${foot([
      ['Machines on site', store.machines.length],
      ['Total value of equipment', rnpMoney(store.cost)],
    ])}
    <div class="sign both">${blanksToFill('Checked by', 'Name')}${blanksToFill('Date checked', 'Machines missing or extra')}</div>`,
  )

/** The sheet that lists all stores. `covering`: which stores these are, in words. */
const summary = (stores: OnSite[], dist: Letterhead, today: string, covering: string): Markup =>
  framed(
    {
      title,
      fields: [
        ['As of', rnpDate(today)],
        ['Covering', covering],
      ],
      parties: [],
    },
    dist,
    html`<table class="lines">
      <thead><tr><th>Territory</th><th>Account</th><th class="num">Machines</th><th class="num">At cost</th></tr></thead>
      <tbody>${stores.map(
        ({ territory, name, machines, cost }) => html`<tr><td>${territory}</td><td>${name}</td>
          <td class="num">${machines.length}</td><td class="num">${rnpMoney(cost)}</td></tr>`,
      )}</tbody></table>
    ${foot([
      ['Accounts', stores.length],
      ['Machines on site', stores.reduce((n, { machines }) => n + machines.length, 0)],
      ['Total value of equipment', rnpMoney(stores.reduce((all, { cost }) => all + cost, 0))],
    ])}`,
  )

/** The sheets for the yearly check of lent machines: one for each store and, if there are several, a summary before them. */
export function rnEquipSheets(stores: OnSite[], dist: Letterhead, today: string, covering: string): Markup {
  const sender = { ...dist, legal_name: legalName(dist) }
  return html`${stores.length > 1 && summary(stores, sender, today, covering)}${stores.map(store =>
    storeSheet(store, sender, today),
  )}`
}
