import { html } from '../../theme/index.ts'
import type { Guide } from '../guide.ts'

export const distributorAdmin: Guide = {
  name: 'Distributor admin',
  intro:
    'You set Fieldhand up for everybody else, decide what they ask for, and close the period. This guide starts on your Home and follows its tiles.',
  sections: [
    {
      id: 'begin',
      h: 'Begin: from nothing to the first invoice',
      page: 'app.html',
      tab: 'Home',
      steps: [
        html`Fill in the card <b>Set up this distributor</b> and press <kbd>Set it up</kbd>. Then press <kbd>Fill in your letterhead</kbd>: your name and address go at the top of every invoice.`,
        html`Tap the Territories tile and press <kbd>+ New territory</kbd>. A territory is what one rep drives, and is named by its number. The “Throw-away” account that comes with it is for goods that are written off.`,
        html`Back on Home, tap Users and press <kbd>+ Add a login</kbd>. A rep’s role is “Fieldhand”: choose the territory, too. No e-mail goes out, so write the password down and hand it over.`,
        html`Tap Inventory on Home and press <kbd>Open catalog</kbd>. First make a price list with “+ New price list”, then each product with “+ New product” and its price on that list. Do you have them in a workbook? <kbd>Import master price sheet</kbd> reads all of it; tick “Include pricing” there. Parts that the manufacturer bills have to be on its tab “OEM Master”, too, or the store is billed for them.`,
        html`Open the Accounts tab, choose the territory and make each store with “+ New account”. Choose its price list there, and type its account number: both go onto its invoices. Then open its “Products / Pricing”, add a line for each part that it carries, and save.`,
        html`Tap Inventory on Home once more, press <kbd>Territory count…</kbd> and open the count. The rep now counts the van on the Inventory tab, so that its stock is right from the first sale.`,
        html`Do goods leave from a warehouse? On the same page press <kbd>Create the warehouse location</kbd>, and have it counted before the first load: the warehouse manager’s guide says how. For orders that a driver brings, see “Territories, logins and what each role may do” below.`,
        html`That is all. The rep signs in, opens Visits and presses “Start a visit”; the rep’s own guide leads on to the signed invoice.`,
      ],
      know: [
        'Everything else works out of the box. The sections below say where you change it.',
        'By keyboard, press Tab for the next box in a list, and Alt with the Down key for the buttons beside a box.',
      ],
    },
    {
      id: 'home',
      img: 'da-home',
      cap: 'Home for the distributor.',
      h: 'Read your Home',
      page: 'app.html',
      tab: 'Home',
      steps: [
        html`Look over the tiles. Each says how things stand right now, and a large figure is something that waits for you. Tap one to open what is behind it. If you run a territory yourself, its own tiles are above the distributor’s.`,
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
        html`Read down <b>Waiting</b>: special orders and those turned down at the counter, new accounts, store logins, time off, and changes to terms and incentives, each with who asked and when.`,
        html`Press <kbd>Approve</kbd> or <kbd>Decline</kbd>. Nothing is sent: the rep sees the answer where it was asked for, and reads your reason for time off and new accounts. For a new account you also enter its customer number. For a store’s login you are shown a password, once: pass it on to the rep.`,
        html`When the warehouse has an approved special order in hand, press <kbd>Mark filled</kbd> under <b>Decided</b>. The rep then sees it as arrived. A part that is free on the warehouse’s shelf is marked as soon as you approve it, and one that comes with a stock order when that is received. It goes out on the van’s next load.`,
        html`Approved by mistake? Press <kbd>Take back</kbd>. A new account or a store’s login stays: retire the one under Accounts, delete the other under Users.`,
      ],
      know: [
        'To enter a special order on a rep’s behalf, open that territory’s Inventory and choose the rep under “For”: you can’t approve a request of your own.',
      ],
    },
    {
      id: 'people',
      img: 'da-users',
      cap: 'Who can sign in, and what each role may do.',
      h: 'Territories, logins and what each role may do',
      page: 'app.html?v=orgusers',
      tab: 'Home › Users',
      steps: [
        html`Open a branch of the tree to find somebody, and press <kbd>Manage</kbd> beside them for a new password, another e-mail or to delete the login. <kbd>+ Add a login</kbd> makes one. Nothing is e-mailed: you hand the password over. They change it with a tap on their name at the top.`,
        html`Tick in <b>What each role may do</b> who may approve, invoice, pull or deliver. It counts for everybody in that role.`,
      ],
      know: [
        'Lost a tablet? Erase it remotely if you can. Then delete its login and add it again: a new password alone leaves it working for up to an hour.',
        'Territories have a tile of their own on Home: there you create one together with its throw-away accounts, rename it, give it price lists and say who runs it. What a sales manager looks after is ticked in that manager’s login.',
        'Does a driver bring what reps order? Under Territories press Manage beside the territory and choose under “Delivery” who takes the order. Then tick “Delivered” on the record of each store that gets it that way. The rep’s summary has “Submit for delivery” from then on.',
        'You see and manage the logins up to your own role.',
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
        html`Under <b>Approvals</b> tick whether a rep’s incentive changes wait for you, too.`,
        html`Set <b>How the warehouse works here</b> and <b>How a short van works here</b>: whether a verified load is on the van at once, whether reps pull their own, and how far an invoice may go beyond the van’s count.`,
        html`Choose under <b>Pricing sheets and the OEM case rule</b> when whole cases are suggested and which list prices a machine on loan, and the day on which <b>The week</b> ends. Each has its own <kbd>Save</kbd>.`,
      ],
      know: [
        'Every invoice prints the terms “Net 30 unless otherwise stated” and a service charge of 1.5% per month on the unpaid balance. Tell your stores, or agree on other terms with them.',
      ],
    },
    {
      id: 'inventory',
      h: 'Catalogue, prices and the warehouse',
      page: 'app.html?v=orginv',
      tab: 'Home › Inventory',
      steps: [
        html`Press <kbd>Open catalog</kbd> for products, kits and price lists, and to add a new one. For new prices press <kbd>Import master price sheet</kbd>, tick “Include pricing”, choose the day from which they count and drop the workbook. Before you press “Apply to database” you see how many prices change, and which cells can’t be read: there the price stays as it is.`,
        html`Press <kbd>Create the warehouse location</kbd> if there is none yet. <kbd>Open the warehouse ›</kbd> leads to its count, <kbd>Build a stock order</kbd> lists what to buy for the coming weeks, and <kbd>Territory count…</kbd> has reps count their vans until you untick them there.`,
      ],
    },
    {
      id: 'org',
      h: 'The calendar, equipment and marketing',
      page: 'app.html?v=orgcal',
      tab: 'Home',
      steps: [
        html`On the Calendar tile press <kbd>New notice…</kbd>. What you write shows at the top of that day for every rep it is for. <kbd>Open the calendar ›</kbd> shows all notices, and who is off.`,
        html`The Equipment tile lists the machines on loan by territory and store, and holds the text of the loan agreement.`,
        html`The Marketing tile holds the cards that stores see on their page, and the e-mail that reps send after a visit.`,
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
        html`See who has turned in: every territory is listed here with its sales and its sheet. Tap its row for its calls, or its name for the sheet itself.`,
        html`A period closes when its sheet is turned in: by the rep, or by you with <kbd>Turn in and close the period</kbd> at the foot of the sheet. <kbd>Reopen it</kbd> takes that back.`,
        html`Open Incentives for the payouts of all territories in one list, to paste for the bank. Agree on who does that: if reps or sales managers do, too, people are paid twice. The Dashboard and the Sales Tracker tiles compare territories over years and against quota.`,
      ],
    },
  ],
}
