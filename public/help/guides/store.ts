import { html } from '../../theme/index.ts'
import type { Guide } from '../guide.ts'

export const store: Guide = {
  name: 'Account manager (the store)',
  intro:
    'Your page shows what your store earns with the KX program, and it is where you keep your own prices. This guide follows it from top to bottom. If you look after several stores, it opens on all of them: choose one under “Store” at the top for its own page. You type figures only for your own store.',
  sections: [
    {
      id: 'program',
      h: 'See how the year goes',
      page: 'history.html',
      tab: 'Your page',
      steps: [
        html`The card at the top compares this year with the same months of last year. <b>Month by month</b>, further down, shows each of them.`,
        html`Switch between <kbd>Revenue</kbd>, what you reported selling, and <kbd>Purchases</kbd>, what you bought from Vessen & Orby (V&O).`,
      ],
      know: ['Change the password that you were given: tap your name at the top.'],
    },
    {
      id: 'report',
      img: 'store-report',
      cap: 'A store’s page, down to its Revenue Report.',
      h: 'Read your Revenue Report',
      page: 'history.html',
      tab: 'Your page',
      steps: [
        html`<b>Revenue Report</b> shows what left your shelf between two visits of your rep, at your own prices.`,
        html`Choose <kbd>By visit</kbd> or <kbd>By month</kbd>.`,
        html`Choose what the table shows: <kbd>Revenue</kbd>, <kbd>Profit</kbd>, <kbd>Services</kbd>, <kbd>Labor</kbd>, <kbd>Purchases</kbd> or <kbd>Incentives</kbd>.`,
        html`At the foot of the table, beside “CPROs”, type how many customer-pay repair orders you wrote in each period. Under it you see how many KX services that is per 100 of them.`,
        html`Tap a product for its own figures.`,
      ],
      know: [
        'The newest period is the one that your rep’s last visit closed. What has sold since shows after the next visit.',
        'Press Print for a copy on paper.',
      ],
    },
    {
      id: 'pricing',
      h: 'Keep your own prices',
      page: 'history.html',
      tab: 'Your page',
      steps: [
        html`Tap a product in the report. Under <b>Your pricing on this service</b> set the retail price, the labor and the time, and from which day they count. Each box is saved as you leave it.`,
        html`Set <b>Labor cost $/hr</b>, so that Profit is yours and not an estimate.`,
        html`Open <b>Products</b> and press <kbd>Pricing</kbd> for all services in one list.`,
      ],
      know: [
        'Your rep sees each figure that you have changed, and what it was before.',
        'What you pay for the products, and the incentives, are set together with your rep.',
      ],
    },
  ],
}
