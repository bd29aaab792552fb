// E-mails as text: templates filled in, the link that opens a mail program, and the file that opens there as an unsent message.

export interface MailDraft {
  /** Addresses, joined by commas. */
  to: string
  subject: string
  text: string
}

/** The fields that the template of the e-mail after a call may contain. */
export const RN_VISIT_MAIL_FIELDS = '{store} {contacts} {rep} {distributor} {date} {last_visit} {dashboard}'

/** The e-mail that a store gets after a call, unless the distributor has written its own. */
export const RN_VISIT_MAIL_DEFAULT = {
  subject: '{store} — your KX update from {distributor}, {date}',
  body: `Hi {contacts},

Thanks for the time today at {store}. Everything from this visit is on your store's KX dashboard now: what went on the shelf, what sold since our last visit on {last_visit}, and your pricing.

One favor: open the dashboard and enter your customer-pay RO count from {last_visit} through yesterday. With that in, it shows your KX penetration for the period, and you can see it by visit or by month.

{dashboard}
Sign in and it opens on {store}.

Thanks,
{rep}, {distributor}`,
}

/** Fills in the fields of a template, such as {store}. A field without a value stays as typed, so that a misspelt name shows in the draft. */
export const rnFillMail = (
  text: string | null | undefined,
  values: Record<string, string | number | null | undefined>,
): string =>
  (text ?? '').replace(/\{([a-z_]+)\}/g, (typed, name: string) =>
    String((Object.hasOwn(values, name) ? values[name] : null) ?? typed),
  )

/** An address on one line: a line break out of a workbook's cell would begin a new header line in the e-mail. */
export const oneLine = (address: string | null | undefined): string => (address ?? '').replace(/\p{Cc}/gu, '')

export const mailLink = ({ to, subject, text }: MailDraft): string =>
  `mailto:${encodeURIComponent(to).replaceAll('%2C', ',')}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(text)}`

export function base64(bytes: Uint8Array): string {
  let text = ''
  for (const byte of bytes) text += String.fromCharCode(byte)
  return btoa(text)
}

/** A text in base64. E-mails carry it like this, so that letters of any language arrive. */
const utf8 = (text: string) => base64(new TextEncoder().encode(text))
/** Splits a text in base64 into lines, because e-mails allow no longer ones. */
const inLines = (encoded: string) => encoded.match(/.{1,76}/g) ?? []

/** The text of an unsent message with the PDF in it. Without a sender and a date, mail programs take it for a draft. */
export function rnEml(
  { to, subject, text }: MailDraft,
  fileName: string | null | undefined,
  pdfBase64: string,
): string {
  const boundary = `----rn${Date.now().toString(36)}${Math.random().toString(36).slice(2)}`
  const name = (fileName || 'attachment.pdf').replace(/[^ -~]/g, '-').replaceAll('"', "'")
  return [
    'X-Unsent: 1',
    `To: ${oneLine(to)}`,
    `Subject: ${/^[ -~]*$/.test(subject) ? subject : `=?UTF-8?B?${utf8(subject)}?=`}`,
    'MIME-Version: 1.0',
    `Content-Type: multipart/mixed; boundary="${boundary}"`,
    '',
    `--${boundary}`,
    'Content-Type: text/plain; charset="utf-8"',
    'Content-Transfer-Encoding: base64',
    '',
    ...inLines(utf8(text.replace(/\r\n?|\n/g, '\r\n'))),
    '',
    `--${boundary}`,
    `Content-Type: application/pdf; name="${name}"`,
    'Content-Transfer-Encoding: base64',
    `Content-Disposition: attachment; filename="${name}"`,
    '',
    ...inLines(pdfBase64),
    '',
    `--${boundary}--`,
    '',
  ].join('\r\n')
}
