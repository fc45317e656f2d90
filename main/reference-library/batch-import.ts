// Several books at once. The batch that started last can be cancelled, book by book or as a whole.
import { basename } from 'node:path'
import { createGate } from '@shared/async/gate'
import type {
  ReferenceBookResult,
  ReferenceImportProgress,
  ReferenceImportRequest,
} from '@shared/reference-library/import-types'
import { describeLostDocuments } from '@shared/transfer/lost-documents'
import { errorMessage } from '@shared/values'
import { type BookStorage, storeBook } from './import-book'
import { resolvedTitle } from './imported-work'
import type { SourceReader } from './source-reader'

const CANCELED_TEXT = '已取消'

export interface BatchRequest extends ReferenceImportRequest {
  filePaths: string[]
  concurrency: number
}

interface Book {
  bookId: string
  filePath: string
  fileName: string
  report(progress: Partial<ReferenceImportProgress>): void
}

interface Batch {
  isCanceled: boolean
  canceledBooks: Set<string>
}

const bookIdOf = (index: number) => `book-${Date.now()}-${index}-${Math.random().toString(36).slice(2, 6)}`

export function createBatchImports(reader: SourceReader, storage: BookStorage) {
  let active: Batch | undefined

  async function importBook(book: Book, batch: Batch, request: ReferenceImportRequest): Promise<ReferenceBookResult> {
    const { bookId, filePath, fileName, report } = book
    const isCanceled = () => batch.isCanceled || batch.canceledBooks.has(bookId)
    const assertWanted = () => {
      if (isCanceled()) throw new Error(CANCELED_TEXT)
    }
    try {
      assertWanted()
      report({ message: '正在读取文件并提取基础信息…', percent: 5 })
      const source = await reader.read(filePath)
      assertWanted()
      const sourceTitle = resolvedTitle(request, source)
      report({
        phase: 'saving',
        message: '正在保存原文到知识库，等待选择拆解方式…',
        sourceTitle,
        percent: 72,
        chunkTotal: 0,
      })
      const result = await storeBook(storage, source, request)
      report({
        phase: 'done',
        message: ['已导入，待选择完整拆解或风格指纹', describeLostDocuments(result.failedDocuments)]
          .filter(Boolean)
          .join('；'),
        sourceTitle,
        percent: 100,
        status: 'success',
        result,
      })
      return { bookId, success: true, result, fileName }
    } catch (cause) {
      const status = isCanceled() ? 'canceled' : 'error'
      const error = status === 'canceled' ? CANCELED_TEXT : errorMessage(cause, '导入失败')
      report({ phase: 'done', message: error, percent: 0, status })
      return { bookId, success: false, error, fileName }
    }
  }

  return {
    /** Answers the books in the order of their files. */
    async run(
      { filePaths, concurrency, ...request }: BatchRequest,
      emit: (progress: ReferenceImportProgress) => void,
    ): Promise<ReferenceBookResult[]> {
      const batch: Batch = { isCanceled: false, canceledBooks: new Set() }
      active = batch
      const books = filePaths.map((filePath, index): Book => {
        const [bookId, sourceTitle] = [bookIdOf(index), basename(filePath)]
        const place = { sourceTitle, bookId, bookIndex: index + 1, bookTotal: filePaths.length }
        return {
          bookId,
          filePath,
          fileName: sourceTitle,
          report: (progress) =>
            emit({
              phase: 'extracting',
              message: '',
              current: 0,
              total: 1,
              percent: 0,
              status: 'running',
              ...place,
              ...progress,
            }),
        }
      })
      for (const { report } of books) report({ message: '排队中…', status: 'queued' })

      const gate = createGate(concurrency)
      const results = await Promise.all(books.map((book) => gate.run(() => importBook(book, batch, request))))
      if (active === batch) active = undefined
      return results
    },
    /** Without an id: every book that is not stored yet. */
    cancel(bookId: string): boolean {
      if (!active) return false
      if (bookId) active.canceledBooks.add(bookId)
      else active.isCanceled = true
      return true
    },
  }
}
