// Emails the store's people after a call, in the distributor's own words.
import { client, withButtonOff } from '../../page/index.ts'
import { ownName, RN_VISIT_MAIL_DEFAULT, rnFillMail, rnMailDialog, rnToday, usDay } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { distributorOf, page } from '../state.ts'

/** The date of the latest past call on which something was counted; null if there is none. */
function lastCounted(): string | null {
  const at = page.PAST.findIndex((_, i) =>
    [...page.HISTORY.values()].some(visits => typeof visits[i]?.counted === 'number'),
  )
  return page.PAST[at]?.visit_date ?? null
}

async function emailUpdate(): Promise<void> {
  const account = page.ACCOUNT
  if (page.READONLY || page.VISIT?.source === 'import' || !account) return
  const [contacts, distributor, template] = await Promise.all([
    client.from('rn_account_contacts').select('role_label, name, email').eq('account_id', account.id).order('sort'),
    client.from('distributors').select('name').eq('id', distributorOf(account)).maybeSingle(),
    client.from('rn_shop_cards').select('title, body').eq('slot', 'visit_email').maybeSingle(),
  ])
  const people = contacts.data ?? []
  const withEmail = people.filter(({ email }) => email?.includes('@'))
  const withoutEmail = people.filter(person => person.name && !withEmail.includes(person))
  const lastDate = lastCounted()
  // What replaces the fields, such as {store}, in the text that the distributor has written for this e-mail.
  const values = {
    store: account.name,
    contacts: withEmail.map(({ name, role_label }) => name?.trim().split(/\s+/)[0] || role_label).join(', ') || 'there',
    rep: ownName(page.ME!),
    distributor: distributor.data?.name ?? 'your KX distributor',
    date: usDay(rnToday()),
    last_visit: lastDate ? usDay(lastDate) : 'the start of your KX program',
    dashboard: window.RN_DASHBOARD_URL ?? `${location.origin}/`,
  }
  rnMailDialog({
    title: `Email an update to ${account.name}`,
    to: withEmail.map(({ name, role_label, email }) => ({ label: name || role_label, detail: role_label, email })),
    none: contacts.error
      ? `Could not read the account's contacts: ${contacts.error.message}`
      : "No contact on this account has an email on file — add one on the account's People card, or type the address in your mail app.",
    note: [
      withoutEmail.length && `No email on file for ${withoutEmail.map(({ name }) => name).join(', ')}.`,
      template.error && `Could not read your distributor’s text (${template.error.message}): this is the standard one.`,
    ]
      .filter(Boolean)
      .join(' '),
    subject: rnFillMail(template.data?.title || RN_VISIT_MAIL_DEFAULT.subject, values),
    body: rnFillMail(template.data?.body || RN_VISIT_MAIL_DEFAULT.body, values),
  })
}

export const wireUpdate = (): void =>
  $('sumEmail').addEventListener('click', () => void withButtonOff('sumEmail', null, emailUpdate))
