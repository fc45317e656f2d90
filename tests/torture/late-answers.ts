// What the model is asked for, and answers when the author has done other things. An answer fills a blank, or takes the
// place of the text that it was asked about. Where that may not go it stands in the log of the AI's runs.

import type { RecordedRequest } from '@local-cloud/recorder'
import { deferred, delay } from '@shared/async/waits'
import { isStandIn } from '@shared/stand-ins/texts'
import { button } from '../harness/home'
import { save } from '../harness/workbench'
import { PATIENCE_MS } from '../patience'
import { CARDS, type Card, cardTextPlace, fieldFor, hasCard, openAnyCard, openCard, saveForm } from './card-steps'
import { askForSummary, chooseHumanizing } from './chapter-forms'
import {
  answerWith,
  type Desk,
  inStore,
  isDrama,
  type LateAnswer,
  openAnyChapter,
  openChapter,
  saveAll,
  typeInto,
} from './desk'
import { FORM_TEXTS, type FormText, formTextPlace, PRESENT, versionPlace } from './inspection'
import { placeOf } from './ledger'

type Answered = Extract<FormText, '基础外型描述' | '视觉描述' | '章节摘要' | '去 AI 版正文'>

interface Order {
  text: string
  until: Promise<void>
}

interface Kind {
  isPossible(desk: Desk): boolean
  /** Opens the record, gives the order and answers how the record is named. */
  ask(desk: Desk, order: Order): Promise<{ book: string; name: string }>
  isRequest: (request: RecordedRequest) => boolean
  /** In the list of tasks. */
  key(recordId: string): string
}

const HUMANIZING = '/api/desktop/humanize'
/** Far shorter ones are not taken unasked. */
const LENGTHS: Partial<Record<Answered, number>> = { 章节摘要: 100, '去 AI 版正文': 3000 }
const isFor = (wanted: string) => (request: RecordedRequest) => request.taskType === wanted

function cardKind(kind: Card['kind'], taskType: string, label: Answered, press: string): Kind {
  return {
    isPossible: (desk) => hasCard(desk, kind),
    async ask(desk, { text, until }) {
      const card = await openAnyCard(desk, kind)
      await fieldFor(desk, label)
      answerWith(desk, taskType, { json: { [FORM_TEXTS[label].field]: text }, stall: 'answer', until })
      await button(desk.studio.page, press).click()
      await save(desk.studio.page, '取消')
      return card
    },
    isRequest: isFor(taskType),
    key: (id) => `${taskType}:${id}`,
  }
}

/** Opens one that has a text. */
async function openWrittenChapter(desk: Desk) {
  const chapter = await openAnyChapter(desk)
  await typeInto(desk, chapter)
  return { ...chapter, name: chapter.title }
}

const KINDS: Record<Answered, Kind> = {
  基础外型描述: cardKind('character', 'character-appearance', '基础外型描述', 'AI 生成外型'),
  视觉描述: cardKind('scene', 'scene-visual-description', '视觉描述', 'AI 生成视觉描述'),
  章节摘要: {
    isPossible: () => true,
    async ask(desk, { text, until }) {
      const chapter = await openWrittenChapter(desk)
      answerWith(desk, 'chapter-summarize', { text, stall: 'answer', until })
      await askForSummary(desk.studio.page, chapter)
      return chapter
    },
    isRequest: isFor('chapter-summarize'),
    key: () => 'chapter-summary',
  },
  '去 AI 版正文': {
    isPossible: () => true,
    async ask(desk, { text, until }) {
      const { page, cloud } = desk.studio
      const chapter = await openWrittenChapter(desk)
      const fault = cloud.fault({ path: HUMANIZING, status: 200, body: text, stall: 'headers', until })
      // One that a kill keeps from being asked for must not answer the next order.
      void until.then(() => fault.release())
      await chooseHumanizing(page, '批量去 AI')
      const dialog = page.getByRole('dialog', { name: '批量去 AI' })
      await dialog.getByText(isDrama(chapter) ? '本集' : '本章', { exact: true }).click()
      await button(dialog, '开始处理').click()
      return chapter
    },
    isRequest: ({ path }) => path === HUMANIZING,
    key: () => 'chapter-humanize-batch',
  },
}
const ANSWERED = Object.keys(KINDS) as Answered[]

const unasked = (desk: Desk) =>
  ANSWERED.filter(
    (label) => KINDS[label].isPossible(desk) && !desk.lateAnswers.some((answer) => answer.label === label),
  )
export const canAsk = (desk: Desk) => unasked(desk).length > 0

const isRunning = (desk: Desk, key: string) =>
  inStore<boolean>(desk, '', `return store.isAiTaskRunning(${JSON.stringify(key)})`)

/** Goes on once the request is with the model. */
export async function orderText(desk: Desk): Promise<void> {
  const { random, studio } = desk
  const label = random.pick(unasked(desk))
  const { list, field: member } = FORM_TEXTS[label]
  const released = deferred<void>()
  const text = random.text(LENGTHS[label] ?? 12)
  const { ask, isRequest } = KINDS[label]
  const asked = studio.cloud.requestsTo(isRequest).length
  try {
    const { book, name } = await ask(desk, { text, until: released.promise })
    const record = await inStore<Pick<LateAnswer, 'projectId' | 'recordId' | 'before'>>(
      desk,
      book,
      `const record = store.${list}.find(({ name, title }) => (name ?? title) === ${JSON.stringify(name)})
      return { projectId: bookId, recordId: record.id, before: record.${member} ?? '' }`,
    )
    const patience = AbortSignal.timeout(PATIENCE_MS)
    while (studio.cloud.requestsTo(isRequest).length === asked) {
      // Ends with the page.
      await inStore(desk, '', '')
      await delay(25, patience)
    }
    desk.lateAnswers.push({ ...record, label, name, text, release: released.resolve })
  } catch (error) {
    released.resolve()
    throw error
  }
}

/** The record as it is now, unless it was deleted. */
function findRecord(desk: Desk, { projectId, recordId, label }: LateAnswer) {
  const { list, field: member } = FORM_TEXTS[label]
  return inStore<{ book: string; name: string; now: string } | null>(
    desk,
    '',
    `const book = store.projects.find(({ id }) => id === ${JSON.stringify(projectId)})
    const record = book && store.getProjectWorkspace(book.id).${list}.find(({ id }) => id === ${JSON.stringify(recordId)})
    if (!record) return null
    return { book: book.title, name: record.name ?? record.title, now: record.${member} ?? '' }`,
  )
}

/** A new summary asks before it replaces the chapter's own, and the plan in the outline. */
async function untilAnswered(desk: Desk, key: string, asks = false): Promise<void> {
  const patience = AbortSignal.timeout(PATIENCE_MS)
  const keepOwn = button(desk.studio.page, '保留原来的')
  while (await isRunning(desk, key)) await delay(25, patience)
  if (asks || (key === 'chapter-summary' && (await keepOwn.isVisible()))) await keepOwn.click()
}

/** The open form offers the answer beside a text that is there. Only a blank is filled unasked. */
async function answerOpenForm(desk: Desk, answer: LateAnswer, card: Card, now: string): Promise<void> {
  const { ledger, random, studio } = desk
  const { label, before, text, release, recordId } = answer
  const place = cardTextPlace(card, label)
  await openCard(desk, card)
  const input = await fieldFor(desk, label)
  const typed = random.chance(0.5) ? random.text(12) : ''
  if (typed) await input.fill(typed)
  if (!before && now === before) ledger.begin([place, text])
  release()
  await untilAnswered(desk, KINDS[label as Answered].key(recordId))

  const stored = (await findRecord(desk, answer))?.now ?? ''
  if (stored !== text) ledger.begin([place, stored])
  let shown = typed || stored
  if (stored !== text) {
    const isTaken = random.chance(0.5)
    if (isTaken) shown = text
    await button(studio.page, isTaken ? '全部采纳' : '放弃').click()
  }
  if ((await input.inputValue()) !== shown) throw new Error(`${place} shows ${await input.inputValue()}, not ${shown}`)
  await saveForm(desk, card, label, shown, stored === text && shown !== text)
}

export async function releaseAnswer(desk: Desk): Promise<void> {
  const { studio, ledger, random } = desk
  const answer = random.pick(desk.lateAnswers)
  desk.lateAnswers = desk.lateAnswers.filter((each) => each !== answer)
  const { label, projectId, recordId, before, text, release } = answer
  const record = await findRecord(desk, answer)
  const kind = (Object.keys(CARDS) as Card['kind'][]).find((each) => CARDS[each].texts.some((own) => own === label))
  if (record && kind && random.chance(0.5)) {
    await answerOpenForm(desk, answer, { kind, ...record }, record.now)
  } else {
    const place =
      record &&
      (kind ? cardTextPlace({ kind, ...record }, label) : formTextPlace(placeOf(record.book, record.name), label))
    const asks = label === '章节摘要' && !!record && !isStandIn(record.now)
    const isTaken = !asks && record?.now === before && !(kind && before)
    if (place && isTaken) ledger.begin([place, text])
    const isReplaced = record && isTaken && label === '去 AI 版正文' && before
    const version = isReplaced && versionPlace(placeOf(record.book, record.name), before)
    const isNewVersion = version && !ledger.valueAt(version)
    if (isNewVersion) ledger.begin([version, PRESENT])
    // Where the question about the outline can be seen.
    if (record && label === '章节摘要') await openChapter(desk, { book: record.book, title: record.name })
    release()
    await untilAnswered(desk, KINDS[label as Answered].key(recordId), asks)
    // No chapter takes a rewrite of what it said before. The run log has it.
    const isOutdated = label === '去 AI 版正文' && (await findRecord(desk, answer))?.now !== text
    if (place && isTaken && isOutdated) ledger.begin([place, before || undefined])
    if (isNewVersion && isOutdated) ledger.begin([version, undefined])
  }
  await saveAll(desk)
  const isKept = (await findRecord(desk, answer))?.now === text
  const runs = studio.query('SELECT id FROM ai_runs WHERE project_id = ? AND instr(output_json, ?)', projectId, text)
  if (record && !isKept && runs.length === 0) throw new Error(`The answer ${text} is neither kept nor in the run log`)
}
