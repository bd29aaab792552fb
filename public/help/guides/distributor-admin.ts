import { html } from '../../theme/index.ts'
import type { Guide } from '../guide.ts'

export const distributorAdmin: Guide = {
  name: 'Distributor admin',
  intro:
    'You set Fieldhand up for everybody else, decide what they ask for, and close the period. This guide starts on your Home and follows its tiles.',
  sections: [
    {
      id: 'home',
      img: 'da-home',
      cap: 'Home for the distributor.',
      h: 'Read your Home',
      page: 'app.html',
      tab: 'Home',
      steps: [
        html`The first time, a card above the tiles asks for three things: fill them in and press <kbd>Set it up</kbd>. Then make a territory, the logins, a price list with its products, and the stores.`,
        html`Look over the tiles. Each says how things stand right now, and a large figure is something that waits for you. Tap one to open what is behind it. If you run a territory yourself, its own tiles stand above the distributor’s.`,
      ],
    },
    {
      id: 'requests',
      img: 'da-requests',
      cap: 'What waits for a decision, and what was decided.',
      h: 'Decide what people ask for',
      page: 'app.html?v=orgreq',
      tab: 'Home › Requests',
      steps: [
        html`Read down <b>Waiting</b>: special orders and those turned down at the counter, new accounts, time off, and changes to terms and incentives, each with who asked and when.`,
        html`Press <kbd>Approve</kbd> or <kbd>Decline</kbd>. The rep reads the reason that you give. For a new account you also enter its customer number.`,
        html`When the warehouse has an approved special order in hand, press <kbd>Mark filled</kbd> under <b>Decided</b>. The rep then sees it as arrived.`,
        html`Approved by mistake? Press <kbd>Take back</kbd>.`,
      ],
      know: ['To enter a special order on a rep’s behalf, open that territory’s Inventory and raise it there.'],
    },
    {
      id: 'people',
      img: 'da-users',
      cap: 'Who can sign in, and what each role may do.',
      h: 'Territories, logins and what each role may do',
      page: 'app.html?v=orgusers',
      tab: 'Home › Users',
      steps: [
        html`Open a branch of the tree to find somebody, and press <kbd>Manage</kbd> beside them for a new password, another e-mail or to delete the login. <kbd>+ Add a login</kbd> makes one.`,
        html`Tick in <b>What each role may do</b> who may approve, invoice, pull or deliver. It counts for everybody in that role.`,
      ],
      know: [
        'Territories have a tile of their own on Home: there you create one together with its throw-away accounts, rename it, give it price lists and say who runs it. Who covers it besides is ticked in that person’s login.',
        'You see and manage the logins below your own role.',
      ],
    },
    {
      id: 'settings',
      img: 'da-settings',
      cap: 'What is decided once for the whole distributor.',
      h: 'Decide the house rules once',
      page: 'app.html?v=orgsettings',
      tab: 'Home › Settings',
      steps: [
        html`Under <b>Approvals</b> choose what a rep may do alone and what waits for you.`,
        html`Set <b>How the warehouse works here</b> and <b>How a short van works here</b>: who pulls, who delivers, and how far an invoice may go beyond the van’s count.`,
        html`Put in the sheets under <b>Pricing sheets and the OEM case rule</b>, and the day on which <b>The week</b> ends. Each card has its own <kbd>Save</kbd>.`,
      ],
    },
    {
      id: 'inventory',
      h: 'Catalogue, prices and the warehouse',
      page: 'app.html?v=orginv',
      tab: 'Home › Inventory',
      steps: [
        html`Press <kbd>Open catalog</kbd> for products, kits and price lists, and to add a new one. For new prices press <kbd>Import master price sheet</kbd>: you see every change before it is kept, and choose the day from which it counts.`,
        html`Press <kbd>Create the warehouse location</kbd> if there is none yet. <kbd>Open the warehouse ›</kbd> leads to its count, <kbd>Build a stock order</kbd> buys what the coming weeks take, and <kbd>Territory count…</kbd> has reps count their vans.`,
      ],
    },
    {
      id: 'org',
      h: 'The calendar, equipment and marketing',
      page: 'app.html?v=orgcal',
      tab: 'Home',
      steps: [
        html`On the Calendar tile press <kbd>New notice…</kbd>. What you write stands at the top of that day for every rep whom it is for. Approved time off shows there, too.`,
        html`The Equipment tile lists the machines on loan by territory and store, and holds the text of the loan agreement.`,
        html`The Marketing tile holds the cards that stores see on their page, and the e-mail that goes out after a visit.`,
      ],
    },
    {
      id: 'close',
      img: 'org-checkin',
      cap: 'Check-in with every territory showing.',
      h: 'Close the period',
      page: 'checkin.html',
      tab: 'Home › Check-in',
      steps: [
        html`See who has turned in: every territory stands here with its sales and its sheet. Tap one to open its week.`,
        html`Open Incentives for the payout of all territories as one paste for the bank. The Dashboard and the Sales Tracker tiles compare territories over years and against quota.`,
      ],
    },
  ],
}
