// The texts that a distributor writes for its stores, and the message after one was saved.
import { RN_VISIT_MAIL_DEFAULT, RN_VISIT_MAIL_FIELDS } from '../../session/index.ts'

/** What a distributor has written for its stores: a card on their page, or the e-mail after a visit. */
export interface ShopText {
  /** The heading of the card, or the subject of the e-mail. */
  title: string
  body: string
  /** The address that the card links to, and the words of that link. Both are empty for the e-mail. */
  link_url: string
  link_label: string
}

/** One of the texts that the distributor can write, with the words for its form. `key` is the text's `slot` in the database. */
export interface TextSlot {
  key: string
  heading: string
  /** The line below the heading, which tells what the text is for. */
  about: string
  /** The e-mail's default wording, used until the distributor writes its own. It is never stored, so distributors that keep it get later versions. */
  shipped?: { subject: string; body: string }
}

/** The three texts: two cards on the stores' page, and the e-mail after a visit. */
export const SHOP_SLOTS: TextSlot[] = [
  {
    key: 'newsletter',
    heading: 'Newsletter',
    about: 'What is new from the distributor: a promotion, a new product, a note from the rep.',
  },
  {
    key: 'feature',
    heading: 'Featured products',
    about: 'One product or a few, why they matter to the shop, and the link to read more.',
  },
  {
    key: 'visit_email',
    heading: 'Visit update email',
    shipped: RN_VISIT_MAIL_DEFAULT,
    about:
      `What a rep sends after a visit. Fill-ins: ${RN_VISIT_MAIL_FIELDS}. ` +
      'The default wording is in the boxes until you change it -- edit it as it stands and save.',
  },
]

/** A text without its default wording: a title or body that reads like the default is blank. */
export const withoutDefault = <T extends Pick<ShopText, 'title' | 'body'>>({ shipped }: TextSlot, text: T): T => ({
  ...text,
  title: text.title === shipped?.subject.trim() ? '' : text.title,
  body: text.body === shipped?.body.trim() ? '' : text.body,
})

export const isEmpty = ({ title, body }: ShopText): boolean => !title && !body

/** The message after a save. `isOnFile`: whether the text has a row in the database now; blank and default texts have none. */
export function savedWords({ shipped }: TextSlot, text: ShopText, isOnFile: boolean): string {
  if (shipped && !isOnFile && !isEmpty(text)) return 'Saved — that is the default wording, so reps send it as before.'
  const [cleared, saved] = shipped
    ? ['reps send the default wording again', 'every visit update email is composed from this now']
    : ['the store reads “Coming soon.” there again', 'every account manager sees it on their page']
  return isOnFile ? `Saved — ${saved}.` : `Cleared — ${cleared}.`
}
