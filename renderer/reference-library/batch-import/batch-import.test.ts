/*
 * Runs the batch import against a fake host, where each test decides when progress events come in
 * and when the batch call is answered. The two travel separately, and much of what is checked
 * concerns their order: events after the dialog closed, answers after a stop, and results that
 * arrive both ways. `open` prepares the store, the host and three picked files, and the tests then
 * read rows, messages and filed works. The last test covers the labels for times and sizes alone.
 */
import { describeUnsaved } from '@renderer/design/unsaved'
import { startStore } from '@renderer/testing/store-fixture'
import { deferred } from '@shared/async/waits'
import type { AnswerOf, PlatformApi } from '@shared/channels'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import type { ReferenceBookResult, ReferenceImportProgress } from '@shared/reference-library/import-types'
import { expect, test, vi } from 'vitest'
import { bookAfter, formatSize, withElapsedLabels } from './rows'
import { type ImportMessages, useBatchImport } from './use-batch-import'

type Batch = ReturnType<typeof useBatchImport>
type Answer = AnswerOf<'importReferenceNovelBatch'>

/**
 * The base of every event that `tell` sends; a test names only the fields it cares about.
 */
const EVENT: ReferenceImportProgress = { phase: 'extracting', message: '', current: 0, total: 1, percent: 0 }

/** The batch import over a host whose answer the test gives. */
async function open(members: Partial<PlatformApi> = {}) {
  // One answer for each call of the import, in order, so a test can start two batches at most.
  const answers = [deferred<Answer>(), deferred<Answer>()]
  const cancelReferenceNovelBook = vi.fn<PlatformApi['cancelReferenceNovelBook']>(async () => ({ success: true }))
  let calls = 0
  let filePaths: unknown
  const { store, bridge } = await startStore(undefined, {
    pickReferenceNovelFiles: async () => ({
      success: true,
      files: ['甲', '乙', '丙'].map((name) => ({
        filePath: `/${name}.txt`,
        fileName: `${name}.txt`,
        size: 512 * 1024,
      })),
    }),
    importReferenceNovelBatch(request) {
      filePaths = request.filePaths
      return answers[calls++]!.promise
    },
    cancelReferenceNovelBook,
    ...members,
  })
  const toasts: string[] = []
  const showAs = (kind: string) => (text: string) => toasts.push(`${kind}: ${text}`)
  const messages: ImportMessages = { success: showAs('success'), info: showAs('info'), error: showAs('error') }
  const batch = useBatchImport()
  batch.openModal()
  await batch.handlePickFiles(messages)
  // The same three files are picked a second time on purpose: the tests expect three picks
  // afterwards, so a repeated path must not be added again.
  await batch.handlePickFiles(messages)
  const tell = (bookId: string, progress: Partial<ReferenceImportProgress>) =>
    bridge.emit('onReferenceImportProgress', { ...EVENT, bookId, ...progress })
  const statuses = () => batch.bookList.map(({ status }) => status)
  return {
    store,
    batch,
    messages,
    toasts,
    tell,
    statuses,
    answers,
    cancelReferenceNovelBook,
    // A function, because the variable is set only once a batch starts; a plain value would stay
    // undefined.
    filePaths: () => filePaths,
  }
}

/**
 * Builds what the host reports for a book that went well. The work id follows from the book id, so
 * 'a' yields 'work-a', which `worksOf` then looks for.
 */
function imported(bookId: string, failedDocuments?: string[]): ReferenceBookResult {
  const [referenceWork] = normalizeReferenceWorks([{ id: `work-${bookId}`, title: bookId }])
  const result = {
    referenceWork: referenceWork!,
    suggestedWritingStylePrompt: '',
    knowledgeDocuments: [],
    failedDocuments,
  }
  return { bookId, success: true, result, fileName: `${bookId}.txt` }
}

/**
 * Sorted, so that the order in which works are filed does not matter to the tests.
 */
const worksOf = ({ store }: Awaited<ReturnType<typeof open>>) => store.referenceWorks.map(({ id }) => id).sort()

test('a batch goes on when its dialog is closed, and its works arrive', async () => {
  const opened = await open()
  const { batch, messages, toasts, tell, statuses, answers, filePaths } = opened
  expect(batch.pickedFiles.map(({ fileName }) => fileName)).toEqual(['甲.txt', '乙.txt', '丙.txt'])
  // Three files of 512 KB make 1536 KB, which is 1.5 MB.
  expect(batch.totalSizeLabel).toBe('1.50 MB')
  const run = batch.startBatch(messages)
  for (const bookId of ['a', 'b', 'c']) tell(bookId, { status: 'queued', sourceTitle: `${bookId}.txt` })
  batch.closeModal()
  tell('a', { status: 'running', phase: 'saving', sourceTitle: '甲' })
  // A 'queued' that comes late must not set a running book back, as the check after reopening
  // shows.
  tell('a', { status: 'queued' })
  // A closed dialog lists no books, yet the batch still counts as unsaved work until its answer
  // has come.
  expect(batch.bookList).toEqual([])
  expect(describeUnsaved()).toContain('批量导入')
  batch.openModal()
  expect(batch.bookList).toMatchObject([{ fileName: '甲', status: 'running' }, { status: 'queued' }, {}])

  tell('a', { status: 'success', phase: 'done', result: imported('a').result })
  expect(worksOf(opened)).toEqual(['work-a'])
  // The author removes a work while the batch still runs. The final answer brings 'a' once more,
  // and it must not return, so only 'work-b' is left at the end.
  opened.store.removeReferenceWork('work-a')
  // This event carries no result, so the work of 'b' can come only from the final answer.
  tell('b', { status: 'success', phase: 'done' })
  tell('c', { status: 'error', phase: 'done', message: '空白' })
  const failed = { bookId: 'c', success: false, error: '空白', fileName: 'c.txt' }
  answers[0]!.resolve({ success: true, results: [imported('a'), imported('b'), failed] })
  await run
  expect(describeUnsaved()).toBeUndefined()
  expect(statuses()).toEqual(['success', 'success', 'error'])
  // The percentage counts ended books and not successful ones: it reaches 100 although one of the
  // three failed.
  expect([batch.stage, batch.overallPercent, toasts]).toEqual(['done', 100, ['error: 1 本未完成']])
  expect(worksOf(opened)).toEqual(['work-b'])

  expect(batch.unfinishedFiles.map(({ fileName }) => fileName)).toEqual(['丙.txt'])
  const again = batch.startUnfinished(messages)
  // Only the failed file is sent again, not the two that went well.
  expect(filePaths()).toEqual(['/丙.txt'])
  answers[1]!.resolve({ success: true, results: [imported('c')] })
  await again
  expect(batch.unfinishedFiles).toEqual([])
})

test('a page that was loaded anew files the books that are still on their way', async () => {
  const opened = await open()
  // No batch was started here, so the work is filed from the event alone and no row appears for
  // it.
  opened.tell('a', { status: 'success', phase: 'done', result: imported('a').result })
  expect([worksOf(opened), opened.statuses()]).toEqual([['work-a'], []])
})

// When the stop comes, 'a' has ended and 'b' has not. After a plain close the late answer files
// both; after finishing, only 'a'.
test.each([
  ['closed', ['work-a', 'work-b'], (batch: Batch) => batch.closeModal()],
  ['finished', ['work-a'], (batch: Batch) => batch.finishAndClose()],
])('after a stop, a dialog that is %s still takes what the host had done: %o', async (_, works, leave) => {
  const opened = await open()
  const { batch, messages, toasts, tell, statuses, answers } = opened
  const run = batch.startBatch(messages)
  tell('a', { status: 'success', phase: 'done' })
  tell('b', { status: 'running' })
  tell('c', { status: 'queued' })
  batch.handleCancelAll(messages)
  // A stop changes only books that are queued or running, so 'a' keeps its success.
  expect(statuses()).toEqual(['success', 'canceled', 'canceled'])
  leave(batch)
  answers[0]!.resolve({ success: true, results: [imported('a'), imported('b')] })
  await run
  // The late answer must neither bring up a result page nor add a second message to the one about
  // the stop.
  expect([batch.stage, toasts]).toEqual(['picker', ['info: 批量导入已停止。']])
  expect(worksOf(opened)).toEqual(works)

  await batch.handlePickFiles(messages)
  const next = batch.startBatch(messages)
  // A leftover event of the stopped batch reaches the next one. It must add no row, which is why
  // only the status of 'd' is expected below.
  tell('b', { status: 'canceled', phase: 'done' })
  tell('d', { status: 'success', phase: 'done' })
  // The book succeeds with one document missing, so it counts as a success and the message
  // mentions the damage.
  answers[1]!.resolve({ success: true, results: [imported('d', ['3.xhtml'])] })
  await next
  expect(statuses()).toEqual(['success'])
  expect(toasts.at(-1)).toBe('success: 参考作品导入完成：成功 1 本。其中 1 本的文件有缺损，缺了哪些见导入列表。')
})

test.each([
  ['a host without the channel', new Error('No handler registered for x'), '导入入口已更新，请重启应用后再导入。'],
  ['a failed answer', { success: false, error: '磁盘已满' } as const, '磁盘已满'],
])('%s fails every file, with one message', async (_, answer, text) => {
  const { batch, messages, toasts, answers } = await open()
  const run = batch.startBatch(messages)
  // The host can fail in two ways, by rejecting the call or by answering without success, and both
  // must end in the same state.
  if (answer instanceof Error) answers[0]!.reject(answer)
  else answers[0]!.resolve(answer)
  await run
  // No event named these books, so their ids are made from the position of each file.
  expect(batch.bookList.map(({ bookId, message }) => [bookId, message])).toEqual(
    [0, 1, 2].map((index) => [`import-error-${index}`, text]),
  )
  expect([batch.stage, toasts]).toEqual(['done', [`error: ${text}`]])
})

test('an answer that was cancelled leads back to the picks', async () => {
  const { batch, messages, toasts, answers } = await open()
  const run = batch.startBatch(messages)
  // Cancelling is no failure: no message is shown and the three picks are kept for another try.
  answers[0]!.resolve({ success: false, canceled: true })
  await run
  expect([batch.stage, batch.pickedFiles.length, toasts]).toEqual(['picker', 3, []])
})

test('the progress of an older host ends the book', async () => {
  const { batch, messages, tell, cancelReferenceNovelBook } = await open()
  // Not awaited, because this test never gives the answer and waiting would hang.
  void batch.startBatch(messages)
  // The cast lets through a phase that the current type does not contain.
  tell('a', { status: 'running', phase: 'chunk-analysis' as never, percent: 40 })
  batch.openModal()
  const message = '检测到过期的“导入即拆书”进度，请重启应用后再导入。'
  // The percentage of 40 is dropped to 0, and the host is asked to cancel the book as well.
  expect(batch.bookList).toMatchObject([{ status: 'error', phase: 'done', percent: 0, message }])
  expect(cancelReferenceNovelBook).toHaveBeenCalledWith('a')
})

test('times and sizes', () => {
  // A fixed start replaces the real clock, so each label depends only on the time handed in.
  const book = { ...bookAfter(undefined, 'a', { ...EVENT, status: 'running' }), startedAt: 1000 }
  const labelAfter = (seconds: number) =>
    withElapsedLabels(new Map([['a', book]]), 1000 + seconds * 1000).get('a')?.elapsedLabel
  expect([59, 60, 61, 125].map(labelAfter)).toEqual(['59s', '1m0s', '1m1s', '2m5s'])
  // Exactly 1 MB still reads as 1024 KB, because the larger unit begins only above that.
  expect([1024 * 1024, 1536 * 1024].map(formatSize)).toEqual(['1024 KB', '1.50 MB'])
})
