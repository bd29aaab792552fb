// Hands a message to the person's own mail program. Nothing is ever sent from here.
import { html, type Markup } from '../../theme/index.ts'
import { download } from '../workbook/download.ts'
import { base64, mailLink, oneLine, rnEml, type MailDraft } from './eml.ts'
import { markClean } from '../dialogs/leaving.ts'
import { openDialog } from '../dialogs/overlay.ts'

export interface MailOptions {
  title?: string
  /** The line under the title. */
  sub?: string
  /** The people to choose from. They are ticked, except where `checked` is false. `detail`: a remark behind the name. */
  to: { label?: string | null; detail?: string | null; email?: string | null; checked?: boolean }[]
  /** What to say when nobody has an address. */
  none?: string
  /** A remark below the addresses. */
  note?: string
  subject: string
  body: string
  /** The message for the mail link on a computer. Such a link can't carry the PDF, so this text also says what is in the PDF. */
  bodyPlain?: string
  /** The PDF: its file name, and what makes it. */
  attach?: { name: string; make: () => Blob | Promise<Blob> }
}

const isTouchScreen = () => matchMedia('(pointer: coarse)').matches

/** Whether mail is written in a program beside the browser, as on a computer. The PDF gets there only as a download. */
export const rnMailDesk = (): boolean => !window.RNShareBridge?.emailPdf && !(isTouchScreen() && 'share' in navigator)

const draftHint =
  'Downloads one draft file that opens in Outlook as an unsent email with the PDF already attached. ' +
  'Your browser will ask whether to keep the file — press Keep.'

/** Warns of a message that is too long for the mail links of some browsers. */
const longNote = (link: string) =>
  link.length > 2000 && html` <b>This is a long message</b>: if the email opened cut short, press Copy and paste it in.`

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

/** A file in base64. */
const encoded = async (file: File) => base64(new Uint8Array(await file.arrayBuffer()))

/**
 * Offers the PDF in the share sheet. Answers true if an application has taken it, and false if it has to be downloaded instead. `dismissed`: the
 * person has closed the sheet. `asked`: the sheet is still opening after an earlier press.
 */
async function share({ subject, text }: MailDraft, file: File): Promise<boolean | 'asked' | 'dismissed'> {
  try {
    await navigator.share({ files: [file], title: subject, text })
    return true
  } catch (error) {
    const name = error instanceof DOMException && error.name
    // `InvalidStateError`: the button was pressed twice, and the share sheet of the first press is still opening.
    return name === 'InvalidStateError' ? 'asked' : name === 'AbortError' && 'dismissed'
  }
}

/** Opens a dialog with a message, which people can change and then hand to their own mail program. `done` resolves once the dialog is closed. */
export function rnMailDialog({
  title = 'Email',
  sub = 'Opens in your mail app with this filled in. Change anything before you send; nothing is sent from here.',
  to,
  none = 'Nobody to address this to — type the address in your mail app.',
  note,
  subject,
  body,
  bodyPlain,
  attach,
}: MailOptions): { close: () => void; done: Promise<void> } {
  /** Whether the mail is written in a program beside the browser, as on a computer. */
  const desk = rnMailDesk()
  /** The people who have an address, and so can be chosen. */
  const people = to.map(person => ({ ...person, email: oneLine(person.email) })).filter(({ email }) => email)
  /** The message that also says what is in the PDF, if the mail link can't carry the PDF. Otherwise nothing. */
  const plainBody = desk && attach && bodyPlain
  const dialog = openDialog('rnMail', {
    title,
    result: undefined,
    content: html`
    <p class="sub">${sub}</p>
    <div class="f" role="group" aria-label="To"><span>To</span>
      ${
        people.length
          ? people.map(({ label, detail, email, checked }) => {
              const more = [detail, label && label !== email && email].filter(Boolean).join(', ')
              return html`<label class="tick"><input type="checkbox" name="to" value="${email}"${checked !== false && html` checked`}>
          <span>${label || email}${more && html`<span class="muted"> — ${more}</span>`}</span></label>`
            })
          : html`<span class="gold">${none}</span>`
      }
      ${note && html`<small>${note}</small>`}
    </div>
    <label class="f">Subject <input name="subject" value="${subject}"></label>
    <label class="f">Message <textarea name="text" rows="${attach && !plainBody ? 7 : 14}">${plainBody || body}</textarea></label>
    ${attach && html`<p>${desk ? 'PDF' : 'Attached'}: <b>${attach.name}</b> <output name="state">— making it…</output></p>`}`,
    buttons: html`<button type="button" class="btn" name="cancel">Cancel</button>
      <button type="button" class="btn" name="copy" title="Copy the message, for a mail app this cannot open">Copy</button>
      ${desk && attach && html`<button type="button" class="btn" name="draft" title="${draftHint}">Draft with the PDF attached</button>`}
      <button type="button" class="btn go" name="open">Open in mail</button>`,
  })
  const { panel, overlay, part, say } = dialog
  overlay.classList.add('noprint')
  /** The buttons Cancel and “Open in mail”, the box with the message, and the line that says whether the PDF is ready. */
  const [cancel, open, text, state] = [part('cancel'), part('open'), part<HTMLTextAreaElement>('text'), part('state')]

  /** Says what became of the message, and counts it as saved, because it was copied or handed over. */
  const sayHandedOver = (words: Markup | string) => {
    say(words)
    markClean('rnMail')
    cancel.textContent = 'Done'
  }
  /** The message as it stands in the dialog now. */
  const draft = (): MailDraft => ({
    to: [...panel.querySelectorAll<HTMLInputElement>('[name=to]:checked')].map(({ value }) => value).join(','),
    subject: part('subject').value,
    text: text.value,
  })

  // The PDF is made as soon as the dialog opens. Browsers open the share sheet only right after a tap, and making a PDF takes longer than that.
  const pdf =
    attach &&
    (async () => attach.make())().then(
      file => ({ file }),
      (error: unknown) => ({ why: messageOf(error) }),
    )
  void pdf?.then(made => {
    state.classList.toggle('msg', 'why' in made)
    state.textContent = 'why' in made ? `— could not be made: ${made.why}` : '— ready'
  })

  async function copy(): Promise<void> {
    const mail = draft()
    try {
      await navigator.clipboard.writeText(`${mail.to && `To: ${mail.to}\n`}Subject: ${mail.subject}\n\n${mail.text}`)
      sayHandedOver('Copied.')
    } catch {
      // The message is nowhere else yet, so it doesn't count as saved, and Escape still asks before it is lost.
      say('Could not copy — select the text and copy it.')
      cancel.textContent = 'Done'
    }
  }

  /** Whether “Draft with the PDF attached” was pressed last. It can be pressed even after “Open in mail”, as long as the PDF is being made. */
  let asDraft = false

  /** Hands the message over, with the PDF if there is one. `isDraft`: whether “Draft with the PDF attached” was pressed. */
  async function send(isDraft: boolean): Promise<void> {
    asDraft = isDraft
    const mail = draft()
    if (!attach || !pdf) {
      const link = mailLink(mail)
      location.href = link
      return sayHandedOver(html`Handed to your mail app.${longNote(link)}`)
    }
    if (open.disabled) return
    open.disabled = true
    say('Making the PDF…')
    const madePdf = await pdf
    if (!dialog.isOpen()) return
    open.disabled = false
    if ('why' in madePdf) return say(`Could not make the PDF: ${madePdf.why}`)
    const file = new File([madePdf.file], attach.name, { type: 'application/pdf' })
    if (window.RNShareBridge?.emailPdf) return overBridge(mail, file)
    if (isTouchScreen() && navigator.canShare?.({ files: [file] })) {
      const shared = await share(mail, file)
      if (shared === 'asked') return
      if (shared === 'dismissed') return say('Not shared.')
      if (shared) return sayHandedOver(`Shared${mail.to && ` — address it to ${mail.to} in your mail app`}.`)
    }
    if (asDraft) await downloadDraft(mail, file)
    else downloadBeside(mail, file)
  }

  /** Hands the message and the PDF to the Android app around these pages, which opens the mail program. */
  async function overBridge({ to, subject, text }: MailDraft, file: File): Promise<void> {
    let taken: unknown = false
    try {
      taken = window.RNShareBridge!.emailPdf(to, subject, text, file.name, await encoded(file))
    } catch {
      // After an error the mail counts as not taken.
    }
    if (taken) sayHandedOver('Handed to your mail app with the PDF attached — press Send there.')
    else say('Could not hand the PDF to your mail app.')
  }

  async function downloadDraft(mail: MailDraft, file: File): Promise<void> {
    const name = file.name.replace(/(\.pdf)?$/i, '.eml')
    download(name, new Blob([rnEml(mail, file.name, await encoded(file))], { type: 'message/rfc822' }))
    sayHandedOver(html`Downloaded <b>${name}</b>. Your browser may ask whether to keep it — press <b>Keep</b>.
      Then open it: it comes up in Outlook as a draft with the PDF attached, ready to Send.`)
  }

  /** Opens the message in the mail program, and downloads the PDF, because a mail link can't carry it. */
  function downloadBeside(mail: MailDraft, file: File): void {
    const link = mailLink(mail)
    download(file.name, file)
    location.href = link
    const said = plainBody
      ? html`Your mail program has the email, with the order written in it — press Send there.
        The PDF is in your Downloads as <b>${file.name}</b> if you want to attach it too.`
      : html`Your mail program has the email without the PDF. Attach <b>${file.name}</b> from your Downloads, then press Send there.`
    sayHandedOver(html`${said}${longNote(link)}`)
  }

  part('copy').addEventListener('click', () => void copy())
  part('draft')?.addEventListener('click', () => void send(true))
  open.addEventListener('click', () => void send(false))
  return { close: dialog.close, done: dialog.closed }
}
