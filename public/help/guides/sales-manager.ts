import { html } from '../../theme/index.ts'
import type { Guide } from '../guide.ts'

export const salesManager: Guide = {
  name: 'Sales manager',
  intro:
    'You look after several territories. This guide shows how to see all of them at once, how to step into one, and what waits for your answer.',
  sections: [
    {
      id: 'scope',
      h: 'Every territory, or one',
      page: 'app.html',
      tab: 'Home',
      steps: [
        html`Home’s tiles count over all your territories. Pages that report have a choice “Showing”: every territory, or one of them.`,
        html`To work in one as its rep does, tap <b>Territories</b> and press <kbd>Open</kbd> beside one of yours: the same calendar, visits, invoices and van.`,
      ],
      know: ['Change the password that you were given: tap your name at the top.'],
    },
    {
      id: 'requests',
      img: 'da-requests',
      cap: 'What waits for a decision, and what was decided.',
      h: 'Answer requests',
      page: 'app.html?v=orgreq',
      tab: 'Home › Requests',
      steps: [
        html`Read down <b>Waiting</b>. You can decide the kinds that your distributor has ticked for sales managers; the others are there to read.`,
        html`Press <kbd>Approve</kbd>, or <kbd>Decline</kbd>. For time off the rep reads your reason on the calendar.`,
      ],
      know: ['Nobody approves a request in their own name.'],
    },
    {
      id: 'rollups',
      img: 'org-checkin',
      cap: 'Check-in with every territory showing.',
      h: 'See how the territories stand',
      page: 'dashboard.html',
      tab: 'Home',
      steps: [
        html`The <b>Sales Tracker</b> shows sales, calls and the year against quota. Choose the weeks under “Period”, and tap a territory to open its own.`,
        html`Check-in shows who has turned in the period, and with what.`,
        html`Incentives has the payouts of your territories in one list, to paste for the bank, unless the reps or the office do that.`,
        html`The <kbd>Dashboard</kbd> goes back three years: by territory, dealer and product, and by groups of dealers that you put together.`,
      ],
    },
  ],
}
