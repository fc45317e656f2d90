// Held once for the interface: a batch goes on, and its end is told, when its dialog or the page is left.
import { useUnsaved } from '@renderer/design/unsaved'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import type {
  PickedReferenceFile,
  ReferenceBookResult,
  ReferenceBookStatus,
  ReferenceImportProgress,
  ReferenceImportResult,
} from '@shared/reference-library/import-types'
import { errorMessage, uniqueBy } from '@shared/values'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef, watch } from 'vue'
import {
  type BatchBooks,
  type BatchImportBook,
  bookAfter,
  canceledBook,
  failedBook,
  formatSize,
  isOutdatedProgress,
  withElapsedLabels,
} from './rows'

const TICK_MS = 1000
/**
 * Tested in startBatch against the cause of a failed batch. Letter case does not matter, so the
 * last alternative alone takes every message in which "handler" occurs.
 */
const MISSING_CHANNEL = /No handler registered|未注册|handler/i
const OUTDATED_HOST: Partial<ReferenceImportProgress> = {
  phase: 'done',
  status: 'error',
  percent: 0,
  message: '检测到过期的“导入即拆书”进度，请重启应用后再导入。',
}

type ShowMessage = (text: string, options: { duration: number }) => unknown
export type ImportMessages = Record<'success' | 'info' | 'error', ShowMessage>

/**
 * The stage goes from picker to running to done, and back to picker when the dialog is closed
 * after a batch. Two listeners hear the host: one for the life of the store, which files works,
 * and one for each batch, which updates the rows.
 */
export const useBatchImport = defineStore('reference-batch-import', () => {
  const store = useAppStore()
  const showModal = ref(false)
  const stage = ref<'picker' | 'running' | 'done'>('picker')
  const pickedFiles = shallowRef<readonly PickedReferenceFile[]>([])
  /** Of the last batch, those that brought no book. The others would come a second time. */
  const unfinishedFiles = shallowRef<readonly PickedReferenceFile[]>([])
  const concurrency = ref(3)
  const books = shallowRef<BatchBooks>(new Map())

  /** Rows that are not shown yet: they are drawn at most once per frame, and not at all while nobody sees them. */
  const pending = new Map<string, BatchImportBook>()
  /** As they were last shown. The host goes on telling of books whose batch was closed here. */
  const closedBooks = new Map<string, BatchImportBook>()
  const filedBooks = new Set<string>()
  // Raised by startBatch and finishAndClose. A batch keeps the number it began with, and once that
  // is no longer the current one, its late answer must not touch rows, stage or listener.
  let batchGeneration = 0
  // The number of the batch that was canceled as a whole. The first batch gets 1, so the 0 here
  // matches none.
  let canceledGeneration = 0
  let frame = 0
  let ticker: ReturnType<typeof setInterval> | undefined
  let stopListening = () => {}

  const isRunning = computed(() => stage.value === 'running')
  // The host keeps the texts, but only this page files the works.
  useUnsaved(() => isRunning.value && '还在进行的批量导入')
  const bookList = computed(() => [...books.value.values()])
  const countOf = (...statuses: ReferenceBookStatus[]) =>
    bookList.value.filter(({ status }) => statuses.includes(status)).length
  const successCount = computed(() => countOf('success'))
  const failedCount = computed(() => countOf('error', 'canceled'))
  const completedCount = computed(() => successCount.value + failedCount.value)
  // With 7 books, 2 imported and 1 canceled, this is 3 / 7, shown as 43. The 1 stands in for the
  // size of an empty list, which would otherwise give 0 / 0.
  const overallPercent = computed(() => Math.round((completedCount.value / (books.value.size || 1)) * 100))

  // Canceling the frame first lets this be called directly as well, and the 0 allows
  // handleProgress to ask for the next frame. A book that already has a row keeps its place, as a
  // later entry for the same key only replaces the value.
  function flushPendingBookUpdates(): void {
    cancelAnimationFrame(frame)
    frame = 0
    if (pending.size === 0) return
    books.value = new Map([...books.value, ...pending])
    pending.clear()
  }

  /** Once: the author may have changed the work, or deleted it, when the whole batch is answered. */
  function fileWork(bookId: string, { referenceWork, knowledgeDocuments }: ReferenceImportResult): void {
    if (filedBooks.has(bookId)) return
    filedBooks.add(bookId)
    store.upsertReferenceWork(referenceWork)
    if (knowledgeDocuments.length > 0) store.mergeKnowledgeDocuments(knowledgeDocuments)
  }

  // Not only while a batch runs: a page that was loaded anew takes what the one before it has asked for.
  platformApi.onReferenceImportProgress(({ bookId, result }) => {
    // Files each work as soon as its book is told with a result. Closed books are left out;
    // startBatch decides on those when the answer comes.
    if (bookId && result && !closedBooks.has(bookId)) fileWork(bookId, result)
  })

  function handleProgress(progress: ReferenceImportProgress): void {
    const { bookId } = progress
    if (!bookId || closedBooks.has(bookId)) return
    const isOutdated = isRunning.value && isOutdatedProgress(progress)
    if (isOutdated) platformApi.cancelReferenceNovelBook(bookId).catch(() => {})
    const told = isOutdated ? { ...progress, ...OUTDATED_HOST } : progress
    // The pending row comes before the shown one: several messages may arrive within one frame,
    // and each must build on the last.
    pending.set(bookId, bookAfter(pending.get(bookId) ?? books.value.get(bookId), bookId, told))
    // The ||= asks for one frame at a time. With the dialog closed, the rows gather in pending
    // until openModal or another flush takes them.
    if (showModal.value) frame ||= requestAnimationFrame(flushPendingBookUpdates)
  }

  function forgetBooks(): void {
    // Flushed first, so that closedBooks gets the last status told; startBatch later reads from it
    // which books were shown as imported.
    flushPendingBookUpdates()
    for (const book of books.value.values()) closedBooks.set(book.bookId, book)
    books.value = new Map()
  }

  function showPicker(): void {
    stage.value = 'picker'
    forgetBooks()
  }

  const tick = () => (books.value = withElapsedLabels(books.value, Date.now()))
  watch(
    () => showModal.value && isRunning.value,
    (isFollowed) => {
      // The old timer goes before a new one may start, and none ticks while the dialog is closed
      // or no batch runs.
      clearInterval(ticker)
      if (isFollowed) ticker = setInterval(tick, TICK_MS)
    },
  )

  function openModal(): void {
    showModal.value = true
    flushPendingBookUpdates()
  }

  function closeModal(): void {
    showModal.value = false
    if (isRunning.value) return
    pickedFiles.value = []
    showPicker()
  }

  /** Of what the host still brings of this batch, only the books that were shown as imported are taken. */
  function finishAndClose(): void {
    // The number has to rise before the batch answers, and the stage must leave running before
    // closeModal, which would otherwise return early and keep the rows.
    batchGeneration++
    stopListening()
    stage.value = 'done'
    closeModal()
  }

  async function handlePickFiles(messages: Pick<ImportMessages, 'error'>): Promise<void> {
    const answer = await platformApi.pickReferenceNovelFiles()
    if (!answer.success && !answer.canceled) messages.error(answer.error || '读取所选文件失败', { duration: 3600 })
    if (answer.success) pickedFiles.value = uniqueBy([...pickedFiles.value, ...answer.files], (file) => file.filePath)
  }

  const removeFile = (index: number) => (pickedFiles.value = pickedFiles.value.toSpliced(index, 1))

  // The counts are those of the rows, not of results. Damaged books are mentioned only when none
  // failed: with 5 imported, 2 of them with failedDocuments, the success message names both
  // numbers and stays 3600 ms instead of 2800.
  function notifyBatchFinished(results: readonly ReferenceBookResult[], messages: ImportMessages): void {
    const damaged = results.filter(({ result }) => result?.failedDocuments?.length).length
    const notice = damaged > 0 ? `其中 ${damaged} 本的文件有缺损，缺了哪些见导入列表。` : ''
    if (failedCount.value > 0) messages.error(`${failedCount.value} 本未完成`, { duration: 3600 })
    else
      messages.success(`参考作品导入完成：成功 ${successCount.value} 本。${notice}`, { duration: notice ? 3600 : 2800 })
  }

  function storeWorks(results: readonly ReferenceBookResult[]): void {
    for (const { bookId, success, result } of results) if (success && result) fileWork(bookId, result)
  }

  /** `messages` outlives the page: the end is told also when the page was left. */
  async function startBatch(messages: ImportMessages): Promise<void> {
    const files = pickedFiles.value
    if (files.length === 0 || isRunning.value) return
    forgetBooks()
    unfinishedFiles.value = []
    stage.value = 'running'
    const generation = ++batchGeneration
    // After handleCancelAll a new batch may begin while the old one still waits for its answer;
    // the number tells the two apart.
    const isClosed = () => generation !== batchGeneration
    const isCanceled = () => generation === canceledGeneration
    stopListening()
    stopListening = platformApi.onReferenceImportProgress(handleProgress)
    try {
      const answer = await platformApi.importReferenceNovelBatch({
        settings: { ...store.appSettings },
        projectId: store.selectedProjectId,
        filePaths: files.map(({ filePath }) => filePath),
        concurrency: concurrency.value,
      })
      if (isClosed() && answer.success) {
        return storeWorks(answer.results.filter(({ bookId }) => closedBooks.get(bookId)?.status === 'success'))
      }
      if (isClosed()) return
      if (answer.canceled) return showPicker()
      if (!answer.success) throw new Error(answer.error)
      flushPendingBookUpdates()
      // Results belong to files by position. A file without a result counts as unfinished.
      unfinishedFiles.value = files.filter((_, at) => !answer.results[at]?.success)
      storeWorks(answer.results)
      // Whoever reads that the books are there may leave the page at once.
      await store.persistWorkspace()
      if (!isCanceled()) notifyBatchFinished(answer.results, messages)
    } catch (error) {
      if (isClosed()) return
      const cause = errorMessage(error, '导入失败')
      unfinishedFiles.value = files
      const text = MISSING_CHANNEL.test(cause) ? '导入入口已更新，请重启应用后再导入。' : cause
      forgetBooks()
      // The batch failed as a whole, so each file gets a row under a made-up id, and all of them
      // can be started again through unfinishedFiles.
      books.value = new Map(
        files.map(({ fileName }, index) => [`import-error-${index}`, failedBook(fileName, index, text)]),
      )
      if (!isCanceled()) messages.error(text, { duration: 3600 })
    } finally {
      // By now the listener and the stage may belong to the successor of a closed batch. An open
      // one moves to done only from running, so a stage set by showPicker or handleCancelAll
      // stays.
      if (!isClosed()) {
        stopListening()
        if (isRunning.value) stage.value = 'done'
      }
    }
  }

  function startUnfinished(messages: ImportMessages): Promise<void> {
    pickedFiles.value = unfinishedFiles.value
    return startBatch(messages)
  }

  function cancelBooks(isMeant: (book: BatchImportBook) => boolean): void {
    // A row still pending would otherwise be flushed later over the canceled one.
    flushPendingBookUpdates()
    books.value = new Map(bookList.value.map((book) => [book.bookId, isMeant(book) ? canceledBook(book) : book]))
  }

  function handleCancelBook(bookId: string): void {
    platformApi.cancelReferenceNovelBook(bookId).catch(() => {})
    cancelBooks((book) => book.bookId === bookId)
  }

  function handleCancelAll(messages: ImportMessages): void {
    platformApi.cancelReferenceNovelBook('').catch(() => {})
    // Mutes the end message of startBatch, as the author is told here. The batch is not closed by
    // this: works that its answer still brings are filed.
    canceledGeneration = batchGeneration
    cancelBooks(() => true)
    stage.value = 'done'
    messages.info('批量导入已停止。', { duration: 2200 })
  }

  return {
    showModal,
    stage,
    pickedFiles,
    unfinishedFiles,
    concurrency,
    books,
    bookList,
    successCount,
    failedCount,
    completedCount,
    overallPercent,
    totalSizeLabel: computed(() => formatSize(pickedFiles.value.reduce((sum, { size }) => sum + size, 0))),
    isRunningInBackground: isRunning,
    openModal,
    closeModal,
    finishAndClose,
    handlePickFiles,
    removeFile,
    clearFiles: () => (pickedFiles.value = []),
    startBatch,
    startUnfinished,
    handleCancelBook,
    handleCancelAll,
  }
})
