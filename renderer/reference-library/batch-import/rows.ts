/*
 * Holds the rules for one row of a batch import, as functions that return new values and leave
 * their input as it is. `bookAfter` folds each progress event into the row, while other functions
 * produce canceled and failed rows. The rest derives what is displayed: running time, the state of
 * each phase and file sizes.
 */
import {
  REFERENCE_IMPORT_PHASES,
  type ReferenceBookStatus,
  type ReferenceImportPhase,
  type ReferenceImportProgress,
} from '@shared/reference-library/import-types'
import { isOneOf } from '@shared/values'

/** One book of the running or last batch. */
export interface BatchImportBook {
  bookId: string
  fileName: string
  status: ReferenceBookStatus
  phase: ReferenceImportPhase
  message: string
  /** 0 to 100. */
  percent: number
  /** In milliseconds; 0 until the book's turn has come. */
  startedAt: number
  elapsedLabel: string
}

export type BatchBooks = ReadonlyMap<string, BatchImportBook>

export const BOOK_PHASES = REFERENCE_IMPORT_PHASES
export const PHASE_LABELS: Record<ReferenceImportPhase, string> = { extracting: '读取', saving: '保存', done: '完成' }

/** A host of an older version, still running after an update, took books apart as it imported them. */
const OUTDATED_PHASES = ['chunking', 'chunk-analysis', 'aggregating']
export const isOutdatedProgress = ({ phase }: ReferenceImportProgress) => isOneOf<string>(phase, OUTDATED_PHASES)

export const isUnfinished = ({ status }: BatchImportBook) => status === 'running' || status === 'queued'

export function bookAfter(
  book: BatchImportBook | undefined,
  bookId: string,
  { phase, message, percent, sourceTitle, status: told }: ReferenceImportProgress,
): BatchImportBook {
  const before = book?.status ?? 'queued'
  // An event without a status, or with 'queued', keeps the status the book already has, so events
  // out of order cannot put it back in the queue. A book not seen before starts as queued.
  const status = told === undefined || told === 'queued' ? before : told
  // The clock starts only on the step from queued to running; later 'running' events keep the
  // first start time.
  const begins = before === 'queued' && status === 'running'
  return {
    bookId,
    fileName: sourceTitle || book?.fileName || '',
    status,
    phase,
    message,
    percent,
    startedAt: begins ? Date.now() : (book?.startedAt ?? 0),
    elapsedLabel: book?.elapsedLabel ?? '',
  }
}

export function canceledBook(book: BatchImportBook): BatchImportBook {
  // A book that has ended keeps its result, so cancelling everything does not erase a success or
  // an error.
  return isUnfinished(book) ? { ...book, status: 'canceled', message: '已取消', percent: 0 } : book
}

/** The row of a file whose batch could not even begin. */
export function failedBook(fileName: string, index: number, message: string): BatchImportBook {
  return {
    bookId: `import-error-${index}`,
    fileName,
    status: 'error',
    phase: 'done',
    message,
    percent: 0,
    startedAt: Date.now(),
    elapsedLabel: '',
  }
}

function elapsedLabel(milliseconds: number): string {
  // Rounding comes before the split, so 59.6 seconds turn into 60 and read '1m0s', never '60s'.
  // 125 seconds give '2m5s'.
  const seconds = Math.round(milliseconds / 1000)
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m${seconds % 60}s`
}

/** Answers the same map when no label has changed. */
export function withElapsedLabels(books: BatchBooks, now: number): BatchBooks {
  let changed: Map<string, BatchImportBook> | undefined
  for (const book of books.values()) {
    // A start of 0 means the clock has not begun; counting from it would show the time since 1970.
    if (book.status !== 'running' || book.startedAt === 0) continue
    const label = elapsedLabel(now - book.startedAt)
    // The map is copied at the first label that differs, and untouched books keep their identity
    // in the copy.
    if (label !== book.elapsedLabel) (changed ??= new Map(books)).set(book.bookId, { ...book, elapsedLabel: label })
  }
  return changed ?? books
}

export function phaseState(
  { status, phase }: BatchImportBook,
  of: ReferenceImportPhase,
): 'done' | 'active' | 'pending' {
  if (status === 'success') return 'done'
  // Below 0, the asked phase lies before the one the book is in; above 0, it is still to come.
  const distance = BOOK_PHASES.indexOf(of) - BOOK_PHASES.indexOf(phase)
  // A failed or canceled book shows no phase as done, not even those it had passed.
  if (status === 'error' || status === 'canceled' || distance > 0) return 'pending'
  return distance === 0 ? 'active' : 'done'
}

export function formatSize(bytes: number): string {
  const kilobytes = bytes / 1024
  return kilobytes > 1024 ? `${(kilobytes / 1024).toFixed(2)} MB` : `${Math.round(kilobytes)} KB`
}
