import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openDatabase } from '@main/support/sqlite'
import { getWorkspaceDbPath } from '@main/workspace/paths'
import { TABLES } from '@main/workspace/rows/tables'
import { columnNames } from '@main/workspace/schema/columns'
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

async function measureSave({ store, ask }: OpenStore): Promise<Figure[]> {
  const changes = (await store.ensureWorkspaceDb()).prepare<[], number>('SELECT total_changes()').pluck()
  const page: WorkspacePayload = JSON.parse(await ask('loadWorkspace')).payload
  const rowsWritten: number[] = []
  let json = JSON.stringify(page)
  const times = await sideBySide(ROUNDS, {
    reference: () => timed(() => JSON.parse(json)),
    async measured() {
      page.workspaces['book-0']!.chapters[0]!.title = `第1章：改名 ${rowsWritten.length}`
      json = JSON.stringify(page)
      const [sent, before] = [JSON.parse(json), changes.get()!]
      const time = await timed(() => ask('saveWorkspace', sent))
      rowsWritten.push(changes.get()! - before)
      return time
    },
  })
  if (rowsWritten.includes(0)) throw new Error('A changed title was not written')
  return [
    { name: 'Host saves them whole, one title changed', ...times, against: 'to parse their JSON' },
    { name: '  rows written, at most', value: Math.max(...rowsWritten), unit: 'row', atMost: 1 },
  ]
}

export async function measureStore(): Promise<Figure[]> {
  const dataDirectory = await mkdtemp(join(tmpdir(), 'plotvane-bench-'))
  const opened = openStore(dataDirectory)
  try {
    await writeLibrary(dataDirectory, createLibrary())
    return [await measureLoad(opened, dataDirectory), ...(await measureSave(opened))]
  } finally {
    await opened.store.close()
    await rm(dataDirectory, { recursive: true })
  }
}
