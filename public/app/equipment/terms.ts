// The wording of loan agreements for machines, one in force for each U.S. state, and who signs them for the distributor.
import { isLive, tellsOutcome, whyNot, type Row } from '../../data/index.ts'
import {
  backWords,
  boxOf,
  changedNames,
  client,
  fill,
  forgetTyped,
  keepUnsaved,
  mayFill,
  newest,
  noteSaved,
  onSubmit,
  readAgainLater,
  readForm,
  tell,
  typeAgain,
  unlockForm,
  unsavedBoxes,
  withButtonOff,
  withControlsOff,
} from '../../page/index.ts'
import { rnIsAdmin } from '../../session/index.ts'
import { $, draw, html, rnConfirm, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { saveSettings, whyClosed } from '../settings/row.ts'
import { whenShown } from '../settings/unsaved.ts'
import { textOrNull } from '../settings/values.ts'
import { page, whenChanged } from '../state.ts'

/**
 * The wording of loan agreements for one U.S. state (`jurisdiction`). `code`: the number of the printed form. A wording that was added on this page
 * has no id until it is saved.
 */
type Wording = Pick<Row<'rn_equipment_terms'>, 'jurisdiction' | 'code' | 'title' | 'body'> & { id?: string }

/** The agreement wording in force for each U.S. state, and states that were added on this page and have no wording on file yet. */
let EQ_TERMS: Wording[] = []
/** The U.S. state whose agreement wording is on the form. */
let EQ_PICK = ''

/** The boxes for the person who signs for the distributor. */
const signerColumns = ['signatory_name', 'signatory_title']
/** The boxes for the agreement wording of one U.S. state. */
const wordingColumns = ['code', 'title', 'body']
const DEFAULT_TITLE = 'EQUIPMENT LOAN AGREEMENT'

const tellTerms = (words: string | Markup, tone?: 'ok' | 'busy') => tell('equipMsg', words, tone)
const pickedWording = () => EQ_TERMS.find(({ jurisdiction }) => jurisdiction === EQ_PICK)

function readTerms() {
  const distributorId = page.ME!.distributor_id!
  return Promise.all([
    client
      .from('rn_equipment_terms')
      .select('*')
      .eq('distributor_id', distributorId)
      .eq('active', true)
      .order('jurisdiction'),
    client
      .from('rn_distributor_settings')
      .select('signatory_name, signatory_title')
      .eq('distributor_id', distributorId)
      .maybeSingle(),
  ])
}

const loadEquipTerms = newest(readTerms, ([wordings, settings]) => {
  if (mayFill('equip', wordings, settings)) {
    if (!wordings.error) {
      // U.S. states that were added on this page, and have no agreement wording on file.
      const added = EQ_TERMS.filter(
        ({ id, jurisdiction }) => !id && !wordings.data.some(one => one.jurisdiction === jurisdiction),
      )
      EQ_TERMS = [...wordings.data, ...added]
    }
    if (!pickedWording()) EQ_PICK = EQ_TERMS[0]?.jurisdiction ?? ''
    fill('equip', {
      signatory_name: settings.data?.signatory_name ?? '',
      signatory_title: settings.data?.signatory_title ?? '',
    })
    renderEquipTerms()
  }
  // Nothing can be saved until both wording and signer were read: an empty name, for instance, would take the signer off every later agreement.
  const isOpened = unlockForm('equip', whyClosed(), wordings, settings)
  const [signerFields, wordingFields] = $('equip').querySelectorAll('fieldset')
  wordingFields!.disabled = signerFields!.disabled
  $('eqAddState').hidden = $('equipSave').hidden = !rnIsAdmin(page.ME?.role)
  if (isOpened) whenShown('equip', putBack)
  return isLive(wordings) && isLive(settings)
})

/** Fills the form with the agreement wording of the picked U.S. state. Unsaved typing stays, unless `isOther` says that another state was picked. */
function renderEquipTerms(isOther = false): void {
  const states = EQ_TERMS.map(({ jurisdiction }) => jurisdiction)
  draw(
    $('eqState'),
    html`${states.map(state => html`<option value="${state}">${state}</option>`)}${!states.length && html`<option value="">none yet</option>`}`,
  )
  boxOf('eqState').value = EQ_PICK
  const { code, title, body } = pickedWording() ?? {}
  if (isOther) forgetTyped('equip', wordingColumns)
  fill('equip', { code: code ?? '', title: title ?? '', body: body ?? '' })
}

const unsaved = keepUnsaved(
  () => page.ME && `${page.ME.id} equip`,
  () => {
    const onFile = pickedWording()
    // Wording that was typed before a U.S. state was picked isn't kept: by then, the form might show that of a state.
    const boxes = unsavedBoxes('equip', onFile ? [...signerColumns, ...wordingColumns] : signerColumns)
    return boxes.length ? { onFile, boxes } : null
  },
)

/** Puts back what was typed before the browser dropped the page and loaded it again. */
function putBack(): void {
  const work = unsaved.take()
  if (!work) return
  const { onFile, boxes } = work
  if (onFile) {
    EQ_PICK = onFile.jurisdiction
    renderEquipTerms(true)
  }
  // The page may have gone before it heard that all of this was saved.
  if (boxes.every(({ name, now }) => boxIn(name).value === now)) return
  if (onFile) {
    // The save then goes by the wording with which the form was filled, and asks if somebody else has replaced it since.
    EQ_TERMS = [...EQ_TERMS.filter(({ jurisdiction }) => jurisdiction !== onFile.jurisdiction), onFile]
    renderEquipTerms(true)
  }
  typeAgain('equip', boxes)
  tellTerms(backWords(), 'busy')
}

/** Whether agreement wording that was typed may be lost. Asks only if some of it isn't saved. */
const mayDiscardTyped = (): true | Promise<boolean> =>
  !changedNames('equip', wordingColumns).length ||
  rnConfirm(`Discard what you changed in ${EQ_PICK}'s wording?\n\nIt has not been saved.`, { cancel: 'Keep editing' })

async function pickState(state: string): Promise<void> {
  if (await mayDiscardTyped()) {
    EQ_PICK = state
    renderEquipTerms(true)
  } else boxOf('eqState').value = EQ_PICK
}

/** Shows a box to type a new U.S. state into, in place of the list of states; or the list again. */
function askState(isAsking: boolean): void {
  $('eqState').hidden = isAsking
  $('eqNewState').hidden = !isAsking
  boxOf('eqNewState').value = ''
  if (isAsking) $('eqNewState').focus()
}

async function addState(): Promise<void> {
  // Enter hides the box. The box loses the focus by that, which calls this function a second time.
  if ($('eqNewState').hidden) return
  const state = boxOf('eqNewState').value.trim().toUpperCase()
  askState(false)
  if (!state) return
  if (EQ_TERMS.some(({ jurisdiction }) => jurisdiction === state)) {
    await pickState(state)
    return tellTerms(`${state} already has wording — showing it.`, 'busy')
  }
  // Agreement wording that was typed before a U.S. state was picked moves to the new state. Saved wording is never copied to another state.
  const typed = readForm('equip', wordingColumns)
  const takesTypingAlong = !pickedWording()?.id
  if (!takesTypingAlong && !(await mayDiscardTyped())) return
  EQ_TERMS = EQ_TERMS.filter(({ id }) => id)
  EQ_TERMS.push({ jurisdiction: state, code: null, title: DEFAULT_TITLE, body: '' })
  EQ_PICK = state
  renderEquipTerms(true)
  if (takesTypingAlong)
    for (const [name, value] of Object.entries(typed)) boxIn(name).value = value || boxIn(name).value
  boxIn('body').focus()
  tellTerms(`${state} has no wording yet. Type it in and Save.`, 'busy')
}

/** The box with this name, on the form for the agreement wording. */
const boxIn = (name: string) => $('equip').querySelector<HTMLInputElement>(`[name=${name}]`)!

/** The agreement wording that was sent last, with its id. If it is sent again after a lost answer, it has the same id, and isn't added twice. */
let sent = { words: '', id: '' }
/** Whether the last save got no answer, so that its agreement wording may or may not be in force. */
let isUnanswered = false

/** Puts the typed agreement wording in force for the picked U.S. state. Answers null, or why it is not in force. */
async function putInForce(typed: Record<string, string>): Promise<string | null> {
  // The agreement wording that is in force, as far as this page knows.
  const onFile = pickedWording()
  const wording = {
    jurisdiction: EQ_PICK,
    code: typed.code!.trim() || null,
    title: typed.title!.trim(),
    body: typed.body!,
  }
  const isSame = (['code', 'title', 'body'] as const).every(name => (onFile?.[name] || null) === wording[name])
  if (onFile?.id && isSame && !isUnanswered) return null
  const wordingText = JSON.stringify(wording)
  // The id of the wording that this page sent last time.
  const { id: lastSentId } = sent
  if (sent.words !== wordingText) sent = { words: wordingText, id: crypto.randomUUID() }
  const answer = await client.rpc('rn_equipment_word', {
    p_wording: { id: sent.id, ...wording },
    p_seen: (onFile?.id ?? null) as string,
  })
  isUnanswered = !tellsOutcome(answer)
  if (answer.error) return answer.error.message
  if (answer.data) return null
  await loadEquipTerms()
  // If the wording in force is the one that this page sent before without an answer, it is replaced without a question.
  return pickedWording()?.id === lastSentId || (await mayReplace())
    ? putInForce(typed)
    : `${EQ_PICK}'s wording has changed since you opened it.`
}

/**
 * Asks before replacing agreement wording that somebody else has saved since the form was filled. The question quotes it, because the form still
 * shows what was typed here.
 */
function mayReplace(): Promise<boolean> {
  const { title, body } = pickedWording() ?? {}
  return rnConfirm(
    `${EQ_PICK}'s wording has changed since you opened it. Save yours in place of this?\n\n${title}\n\n${body}`,
    {
      ok: 'Save mine',
      isCostly: true,
      cancel: 'Keep editing',
    },
  )
}

/** Saves the agreement wording, after the person who signs for the distributor was saved. Answers the message about both. */
async function saveWording(typed: Record<string, string>): Promise<[words: string, tone?: 'ok']> {
  const [state, title, hasText] = [EQ_PICK, typed.title!.trim(), !!typed.body!.trim()]
  if (!hasText) {
    if (pickedWording()?.id)
      return [`Signatory saved. ${state} keeps its wording: you can change it, but not leave it blank.`]
    return state && title
      ? [`Signatory saved. ${state} still has no wording, so no agreement can be raised for it.`]
      : ['Signatory saved.', 'ok']
  }
  if (!state) return ['Signatory saved. Add a state before the wording can be stored against one.']
  if (!title) {
    boxIn('title').focus()
    return ['Signatory saved. Give the agreement a heading — it prints at the top of the terms.']
  }
  const why = await withButtonOff('equipSave', null, () => putInForce(typed))
  if (why !== null) return [whyNot('Could not save', why)]
  noteSaved('equip', typed)
  return [`Saved. ${state} agreements raised from now on carry this wording.`, 'ok']
}

async function save(): Promise<void> {
  const typed = readForm('equip', wordingColumns)
  if (!(await saveSettings('equip', readForm('equip', signerColumns), textOrNull))) return
  const [words, tone] = await saveWording(typed)
  await loadEquipTerms()
  tellTerms(words, tone)
}

/** The form for the wording of loan agreements, and for who signs them. */
export const agreementTerms: HomeCard = {
  wire() {
    whenChanged(['arrival'], () => {
      if (page.LEVEL === 'distributor' && page.ME?.distributor_id) void loadEquipTerms()
    })
    readAgainLater('equip', loadEquipTerms)
    // The wording is saved for the picked U.S. state after the person who signs, so no other state can be picked meanwhile.
    onSubmit('equip', () => withControlsOff([boxOf('eqState'), boxOf('eqAddState')], save))
    $('eqState').addEventListener('change', () => void pickState(boxOf('eqState').value))
    $('eqAddState').addEventListener('click', () => askState(true))
    $('eqNewState').addEventListener('focusout', () => void addState())
    $('eqNewState').addEventListener('keydown', event => {
      if (event.key === 'Escape') askState(false)
      else if (event.key !== 'Enter') return
      event.preventDefault()
      event.stopPropagation()
      void addState()
    })
  },
}
