// The tiles of the distributor's Home, one for each part of the business. A tile opens a view of this page, or another page.
import type { Tile } from '../tiles.ts'

/** `admin`: only distributor admins get this tile. */
export const DISTRIBUTOR_TILES: (Tile & { admin?: boolean })[] = [
  {
    key: 'orgreq',
    title: 'Requests',
    text: 'What is waiting for your approval: special orders, time off, new accounts, and terms and incentive changes.',
  },
  {
    key: 'orgterr',
    title: 'Territories',
    text: 'Each territory is a rep’s book of business. Create them, assign reps.',
  },
  {
    key: 'orgaccts',
    title: 'Accounts',
    to: 'accounts.html',
    text: 'Every shop on every route, and the cards that set them up.',
  },
  {
    key: 'orginv',
    title: 'Inventory',
    text: 'The catalogue everything is priced from, and what each territory carries.',
  },
  {
    key: 'orgcal',
    title: 'Calendar',
    text: 'How each territory’s week is planned, and the notices you push to them.',
  },
  {
    key: 'orgvisits',
    title: 'Visits',
    to: 'visit.html',
    text: 'The calls in progress across the distributor.',
    textForSome: 'The calls in progress across your territories.',
  },
  {
    key: 'orginvoice',
    title: 'Invoices',
    text: 'The paper every document prints on, and what each territory has raised.',
  },
  {
    key: 'orgspiff',
    title: 'Incentives',
    to: 'spiffs.html',
    text: 'The whole distributor’s payouts, as one paste for the bank.',
    textForSome: 'Your territories’ payouts, as one paste for the bank.',
  },
  {
    key: 'orgcheckin',
    title: 'Check-in',
    to: 'checkin.html',
    text: 'Every territory’s period at once, and who has turned theirs in.',
    textForSome: 'Your territories’ periods at once, and who has turned theirs in.',
  },
  {
    key: 'orgwh',
    title: 'Warehouse',
    to: 'warehouse.html',
    // Only admins get this tile, because managers have no Warehouse tab either.
    admin: true,
    text: 'The pull queue and the day’s deliveries. How the warehouse works here is set under Settings.',
  },
  { key: 'orgequip', title: 'Equipment', text: 'The loan agreement, who signs it, and what is out on site.' },
  {
    key: 'orgshop',
    title: 'Marketing',
    text: 'The newsletter and product feature every account manager sees on their own page.',
  },
  { key: 'orgusers', title: 'Users', text: 'Everyone with a login here.' },
  {
    key: 'orgsettings',
    title: 'Settings',
    admin: true,
    text: 'Everything decided once for the whole distributor: approvals, the warehouse, the sheets, the week.',
  },
  {
    key: 'orgdash',
    title: 'Dashboard',
    to: 'history.html',
    text: 'Sales over three years, compared across territories, accounts and products.',
  },
  {
    key: 'orgtrack',
    title: 'Sales Tracker',
    to: 'dashboard.html',
    badge: 'quota & bonus',
    text: 'Every territory against its quota, sales by week, and the check-ins turned in.',
    textForSome: 'Your territories against their quotas, sales by week, and the check-ins turned in.',
  },
  {
    key: 'orghelp',
    title: 'Help & training',
    text: 'A step-by-step guide for every role, printable for onboarding.',
    to: 'help.html',
    badge: 'every role',
  },
]
