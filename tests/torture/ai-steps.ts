// What the AI writes into a book once the author agrees, and what it brings by itself.
import { findConflictingProjectAssetJob } from '@renderer/long-text-decomposition/jobs'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { delay } from '@shared/async/waits'
import { assetExtractionTypes } from '@shared/extraction/types'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { REVIEW_DIMENSIONS } from '@shared/review/vocabulary'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { button, field } from '../harness/home'
import { askLongText, jobAtRest } from '../harness/long-text'
import { closeTask, extractAll } from '../harness/long-text-pages'
import { startReview } from '../harness/review'
import { card, choosePanel } from '../harness/workbench'
import { PATIENCE_MS } from '../patience'
import {
  answerWith,
  beginReplacement,
  type Desk,
  inStore,
  isDrama,
  type OpenChapter,
  openAnyChapter,
  typeLastWords,
  untilAcknowledged,
} from './desk'
import { assetPlace, PRESENT, readFacts } from './inspection'

/** Begins the exchange of the chapter's last words for others. */
function beginRewording({ ledger, random }: Desk, { place }: OpenChapter, words: string) {
  const text = ledger.valueAt(place) ?? ''
  const wording = random.text(8)
  return { wording, begin: () => beginReplacement({ ledger }, place, text.replace(words, wording)) }
}

const untilWritten = ({ studio: { page } }: Desk, wording: string) =>
  page.locator('.manuscript p', { hasText: wording }).waitFor()

export async function acceptAssistantEdit(desk: Desk): Promise<void> {
  const { page } = desk.studio
  const chapter = await openAnyChapter(desk)
  const words = await typeLastWords(desk, chapter)
  const { wording, begin } = beginRewording(desk, chapter, words)
  const edit = { operation: 'replace', search: words, content: wording }
  answerWith(
    desk,
    'chapter-assistant',
    { toolCalls: [{ name: 'edit_chapter', arguments: edit }] },
    { text: '改好了。' },
  )
  await page.getByRole('tab', { name: '创作助理' }).click()
  await field(page, '给创作助理的消息').fill('换个说法')
  await page.keyboard.press('Enter')
  // Edits of an earlier round may wait beside it.
  const accept = button(page.getByRole('listitem').filter({ hasText: wording }), '采纳')
  await accept.and(page.locator(':enabled')).waitFor()
  begin()
  await accept.click()
  await accept.waitFor({ state: 'hidden' })
  desk.ledger.acknowledge()
  await untilWritten(desk, wording)
}

export async function acceptReviewCard(desk: Desk): Promise<void> {
  const { studio, ledger, random } = desk
  const { page } = studio
  const chapter = await openAnyChapter(desk, random.pick(ledger.namesIn().filter((book) => isDrama({ book }))))
  const words = await typeLastWords(desk, chapter)
  const { wording, begin } = beginRewording(desk, chapter, words)
  const dimensionScores = REVIEW_DIMENSIONS.map((dimension) => ({ dimension, score: 7, comment: '尚可' }))
  const answer = (...candidates: object[]) => ({
    json: { review: { qualityStatus: 'needs-revision', dimensionScores, candidates, truncated: false } },
  })
  const suggestion = { title: wording, explanation: '更有力。', sourceText: words, replacementText: wording }
  answerWith(desk, 'short-drama-review-language', answer({ severity: 'warning', category: 'dialogue', ...suggestion }))
  answerWith(desk, 'short-drama-review-filmability', answer())
  await startReview(studio, '轻量审阅')
  const [again, accept] = [button(page, '重新审阅'), button(card(page, wording), '采纳')]
  await again.or(accept).first().waitFor()
  if (await again.isVisible()) await again.click()
  await accept.waitFor()
  begin()
  await accept.click()
  await card(page, wording).getByText('已采纳').waitFor()
  await untilAcknowledged(desk)
}

/** What the sample model finds in every book. */
const FOUND = [
  [ASSET_KINDS.character, '示例人物'],
  [ASSET_KINDS.scene, '示例场景'],
  [ASSET_KINDS.prop, '示例道具'],
] as const
const foundIn = (book: string) => FOUND.map(([kind, name]) => assetPlace(book, kind, name))
/** They come whenever their book is open and its job has finished. */
export const isExtracted = (place: string) => FOUND.some(([, name]) => place.split(' / ')[2] === name)

const unreadBooks = ({ ledger }: Desk) =>
  ledger.namesIn().filter((book) => foundIn(book).some((place) => !ledger.valueAt(place)))
export const hasUnreadBook = (desk: Desk) => unreadBooks(desk).length > 0

function savedChapters({ studio }: Desk, projectId: string) {
  return studio
    .query<{ id: string; title: string; content: string; volume: string }>(
      'SELECT id, title, content, volume_id AS volume FROM chapters WHERE project_id = ? ORDER BY sort_order',
      projectId,
    )
    .map(({ content, ...chapter }) => ({ ...chapter, text: getPlainTextFromEditorContent(content).trim() }))
    .filter(({ text }) => text)
}

/** False when its text has changed since, which ends it. */
async function finishJob(desk: Desk, job: LongTextJobSummary): Promise<boolean> {
  const { studio } = desk
  const access = { projectId: job.projectId, jobId: job.id }
  const chapters = savedChapters(desk, job.projectId)
  for (
    let now = await jobAtRest(studio, access);
    now.status !== 'awaiting_review';
    now = await jobAtRest(studio, access)
  ) {
    const units = (await askLongText(studio, { operation: 'units', ...access })).items
    const failed = units.find(({ status }) => ['failed', 'interrupted', 'submission_unknown'].includes(status))
    const goOn = failed
      ? askLongText(studio, { operation: 'retry', ...access, chapters, unitId: failed.id, retryUnknown: true })
      : askLongText(studio, { operation: 'resume', ...access, chapters })
    const failure = await goOn.then(() => '', String)
    if (!failure) continue
    if (!failure.includes('来源正文已变化')) throw new Error(failure)
    await askLongText(studio, { operation: 'cancel', ...access })
    return false
  }
  return true
}

/** A job in the background. One that a kill has cut short goes on. */
export async function extractAssets(desk: Desk): Promise<void> {
  const { studio, ledger, random } = desk
  const book = random.pick(unreadBooks(desk))
  const projectId = await inStore<string>(desk, book, 'await store.openProject(bookId); return bookId')
  const { items } = await askLongText(studio, { operation: 'list', projectId })
  const held = findConflictingProjectAssetJob(items, projectId, assetExtractionTypes)
  if (!held || !(await finishJob(desk, held))) {
    await choosePanel(studio.page, '角色图鉴')
    await extractAll(studio.page)
    await closeTask(studio.page)
  }
  if (random.chance(0.4)) return
  const patience = AbortSignal.timeout(PATIENCE_MS)
  for (const place of foundIn(book)) {
    while (!readFacts(studio).has(place)) {
      // Ends with the page.
      await inStore(desk, '', '')
      await delay(100, patience)
    }
    ledger.begin([place, PRESENT])()
  }
}
