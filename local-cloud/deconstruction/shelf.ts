import { randomUUID } from 'node:crypto'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import type { DeconstructionCatalogEntry } from '@shared/reference-library/cloud-types'
import { nowIso } from '@shared/values'
import { createFileStore } from '../file-store'
import { Refusal } from '../http'
import type { StateStore } from '../state'
import type { SharedBook } from './book'

interface BookUpload {
  entry: DeconstructionCatalogEntry
  package: Buffer
  original?: Buffer
}

const packageName = ({ fileId }: SharedBook) => `${fileId}.pvankb`
const originalName = ({ fileId }: SharedBook) => `${fileId}.txt`

export type BookShelf = ReturnType<typeof createBookShelf>

/** The entries stand in the cloud's state, the newest first, and their files beside it. */
export function createBookShelf(store: StateStore, dataDir?: string) {
  const books = (store.state.sharedBooks ??= [])
  const files = createFileStore(dataDir, 'deconstruction')
  const turns = createKeyedSerialQueue()
  const find = (bookId: string) => books.find(({ entry }) => entry.cloudBookId === bookId)

  /** The book, if it is there: only the account that uploaded it may change it. */
  function owned(bookId: string, accountId: string): SharedBook | undefined {
    const book = find(bookId)
    if (book && book.accountId !== accountId) throw new Refusal(403, '这部作品由其他账号共享，只有上传者可以更新或下架')
    return book
  }

  function offered(bookId: string): SharedBook {
    const book = find(bookId)
    if (!book) throw new Refusal(404, '云端没有这个拆书包')
    if (book.entry.status === 'deleted') throw new Refusal(410, '这个拆书包已下架')
    return book
  }

  async function dropFiles(book: SharedBook): Promise<void> {
    await files.remove(packageName(book))
    await files.remove(originalName(book))
  }

  return {
    list: (accountId: string): DeconstructionCatalogEntry[] =>
      books.map((book) => ({ ...book.entry, isOwn: book.accountId === accountId })),

    publish: (accountId: string, upload: BookUpload) =>
      turns.run(upload.entry.cloudBookId, async () => {
        const old = owned(upload.entry.cloudBookId, accountId)
        const book: SharedBook = { accountId, fileId: randomUUID(), entry: upload.entry }
        await files.write(packageName(book), upload.package)
        if (upload.original) await files.write(originalName(book), upload.original)
        if (old) books.splice(books.indexOf(old), 1)
        books.unshift(book)
        await store.save()
        if (old) await dropFiles(old)
      }),

    takeDown: (accountId: string, bookId: string) =>
      turns.run(bookId, async () => {
        const book = owned(bookId, accountId)
        if (!book) throw new Refusal(404, '云端没有这个拆书包')
        book.entry = { ...book.entry, status: 'deleted', updatedAt: nowIso() }
        await store.save()
        await dropFiles(book)
      }),

    readPackage: (bookId: string) => files.read(packageName(offered(bookId))),
    readOriginal: (bookId: string) => files.read(originalName(offered(bookId))),

    /** A switch for tests: what is stored is no longer what was sent. */
    async alterPackage(bookId: string, change: (text: string) => string): Promise<void> {
      const name = packageName(offered(bookId))
      const text = (await files.read(name))?.toString() ?? ''
      await files.write(name, Buffer.from(change(text)))
    },
  }
}
