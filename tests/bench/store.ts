import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openDatabase } from '@main/support/sqlite'
import { getWorkspaceDbPath } from '@main/workspace/paths'
import { TABLES } from '@main/workspace/rows/tables'
import { columnNames } from '@main/workspace/schema/columns'
import { createLargeWorkspace } from '@shared/testing/large-workspace'
import { abridge } from '@shared/workspace/abridged'
import type { WorkspacePayload } from '@shared/workspace/types'
import { createLibrary, openStore, writeLibrary } from './library'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'

const ROUNDS = 11

type OpenStore = ReturnType<typeof openStore>

async function measureLoad({ ask }: OpenStore, dataDirectory: string): Promise<Figure> {
  const bare = openDatabase(getWorkspaceDbPath(dataDirectory), { readonly: true })
  const queries = Object.values(TABLES).map((table) => {
    const columns = columnNames(bare, table.name).filter((column) => table !== TABLES.chapters || column !== 'content')
    return bare.prepare(`SELECT ${columns.join(', ')} FROM ${table.name}`)
  })
  const times = await sideBySide(ROUNDS, {
    reference: () => timed(() => JSON.stringify(queries.map((query) => query.all()))),
    measured: () => timed(() => ask('loadWorkspace')),
  })
  bare.close()
  return { name: 'Host answers a load of 50 × 200 chapters', ...times, against: 'to read and serialise', atMost: 1.5 }
}

function retitled(library: WorkspacePayload, title: string): WorkspacePayload {
  const book = library.workspaces['book-0']!
  const chapters = book.chapters.with(0, { ...book.chapters[0]!, title })
  return { ...library, workspaces: { ...library.workspaces, 'book-0': { ...book, chapters } } }
}

async function measureSaves({ store, ask }: OpenStore): Promise<Figure[]> {
  const changes = (await store.ensureWorkspaceDb()).prepare<[], number>('SELECT total_changes()').pluck()
  const loaded = await ask('loadWorkspace')
  let page: WorkspacePayload = JSON.parse(loaded).payload
  const rowsWritten: number[] = []

  const saving = (pack: typeof abridge) =>
    sideBySide(ROUNDS, {
      reference: () => timed(() => JSON.parse(loaded)),
      async measured() {
        const last = page
        page = retitled(last, `第1章：改名 ${rowsWritten.length}`)
        const [sent, before] = [JSON.parse(JSON.stringify(pack(page, last))), changes.get()!]
        const time = await timed(() => ask('saveWorkspace', sent))
        rowsWritten.push(changes.get()! - before)
        return time
      },
    })
  const against = 'to parse the library'
  const figures = [
    { name: 'Host saves one changed title, sent as a page does', ...(await saving(abridge)), against },
    { name: '  sent with the whole library', ...(await saving((whole) => whole)), against },
  ]
  if (rowsWritten.includes(0)) throw new Error('A changed title was not written')
  return [...figures, { name: '  rows written, at most', value: Math.max(...rowsWritten), unit: 'row', atMost: 1 }]
}

async function measureProjectRead({ store }: OpenStore, directory: string): Promise<Figure> {
  await writeLibrary(directory, createLargeWorkspace({ books: 1, chaptersPerBook: 200 }))
  const alone = openStore(directory).store
  const times = await sideBySide(ROUNDS * 5, {
    reference: () => timed(() => alone.readProject('book-0')),
    measured: () => timed(() => store.readProject('book-0')),
  }).finally(alone.close)
  return { name: 'Host reads one book of 50', ...times, against: 'in a library of one', atMost: 1.5 }
}

export async function measureStore(): Promise<Figure[]> {
  const dataDirectory = await mkdtemp(join(tmpdir(), 'plotvane-bench-'))
  const opened = openStore(dataDirectory)
  try {
    await writeLibrary(dataDirectory, createLibrary())
    return [
      await measureLoad(opened, dataDirectory),
      await measureProjectRead(opened, join(dataDirectory, 'alone')),
      ...(await measureSaves(opened)),
    ]
  } finally {
    await opened.store.close()
    await rm(dataDirectory, { recursive: true })
  }
}
