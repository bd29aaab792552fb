// Splits a question into heading and text, and labels its buttons: the first word of the heading is the act.

export interface QuestionOptions {
  /** The labels of the two buttons. */
  ok?: string
  cancel?: string
  /** OK removes something. */
  danger?: boolean
  /** OK saves something, or costs somebody work: the focus begins on the other button. */
  isCostly?: boolean
}

/** A question as its dialog shows it. */
interface Question {
  title: string
  body: string[]
  /** The labels of the two buttons. */
  ok: string
  cancel: string
  /** Whether OK removes something, so that its button is red. */
  danger: boolean
  /** Whether the focus begins on Cancel. */
  isCostly: boolean
}

/** Acts that remove something, by the first word of the question, each with the label of its button. That button is red. */
const removingActs = new Map(
  Object.entries({
    delete: 'Delete',
    remove: 'Remove',
    discard: 'Discard',
    clear: 'Clear',
    decline: 'Decline',
    void: 'Void',
  }),
)

/** The label of the button for each act that a question may begin with. */
const actLabels = new Map([
  ...removingActs,
  ...Object.entries({
    post: 'Post',
    send: 'Send',
    sign: 'Sign',
    receive: 'Receive',
    verify: 'Verify',
    move: 'Move',
    reopen: 'Reopen',
    place: 'Place order',
    mark: 'Mark pulled',
    retire: 'Retire',
    update: 'Update',
    keep: 'Keep it',
    save: 'Save',
    raise: 'Raise',
  }),
])

export const paragraphs = (text: string | null | undefined): string[] => (text ?? '').split(/\n\s*\n/)

export function readQuestion(
  message: string | null | undefined,
  { ok, cancel, danger, isCostly }: QuestionOptions = {},
): Question {
  // Only empty lines are cut off at the start: a list keeps the spaces that indent its first line.
  const [first = 'Are you sure?', ...body] = paragraphs(message)
    .map(text => text.replace(/^(\s*\n)+/, '').trimEnd())
    .filter(Boolean)
  const title = first.trim()
  const act = /^[a-z]*/i.exec(title)![0].toLowerCase()
  const isRed = danger ?? removingActs.has(act)
  return {
    title,
    body,
    ok: ok ?? actLabels.get(act) ?? (title.endsWith('?') ? 'Yes' : 'Continue'),
    cancel: cancel ?? 'Cancel',
    danger: isRed,
    isCostly: isCostly ?? (isRed || actLabels.has(act)),
  }
}
