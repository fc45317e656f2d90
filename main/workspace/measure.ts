import type { HostChannels } from '@main/channels/types'
import { NO_SAVE_HOOKS } from '@main/not-yet'
import { openDatabase } from '@main/support/sqlite'
import { createLargeWorkspace, type LibrarySize } from '@shared/testing/large-workspace'
import type { WorkspacePayload } from '@shared/workspace/types'
import { getWorkspaceDbPath } from './paths'
import { TABLES } from './rows/tables'
import { columnNames } from './schema/columns'
import { createWorkspaceStore } from './store'

export interface StoreTimes {
  /** A cold load, from the request to its answer as JSON text. */
  loadMs: number
  /** Reading the same rows and serialising them once. */
  bareReadMs: number
  /** A whole save in which one title has changed. */
  saveMs: number
  rowsWrittenPerSave: number
}

const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0

async function timed(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

function openStore(dataDirectory: string) {
  const handlers = new Map<string, CallableFunction>()
  const channels: HostChannels = {
    handle: (member, handler) => void handlers.set(member, handler),
    broadcast() {},
    send() {},
  }
  const store = createWorkspaceStore({ dataDirectory, channels, hooks: NO_SAVE_HOOKS, setDarkMode() {} })
  const ask = async (member: string, request?: unknown) =>
    JSON.stringify(await handlers.get(member)?.(request, { windowId: 'bench' }))
  return { store, ask }
}

/** For the benchmark: medians over a library that it writes into the empty `dataDirectory`. */
export async function measureWorkspaceStore(
  dataDirectory: string,
  size: Partial<LibrarySize> = {},
  rounds = 9,
): Promise<StoreTimes> {
  const { store, ask } = openStore(dataDirectory)
  await ask('saveWorkspace', createLargeWorkspace({ chaptersPerBook: 200, ...size }))
  const bare = openDatabase(getWorkspaceDbPath(dataDirectory), { readonly: true })
  const queries = Object.values(TABLES).map((table) => {
    const columns = columnNames(bare, table.name).filter((column) => table !== TABLES.chapters || column !== 'content')
    return bare.prepare(`SELECT ${columns.join(', ')} FROM ${table.name}`)
  })
  const changes = (await store.ensureWorkspaceDb()).prepare<[], number>('SELECT total_changes()').pluck()
  const times: Record<keyof StoreTimes, number[]> = { loadMs: [], bareReadMs: [], saveMs: [], rowsWrittenPerSave: [] }

  for (let round = 0; round < rounds; round++) {
    times.bareReadMs.push(await timed(() => JSON.stringify(queries.map((query) => query.all()))))
    times.loadMs.push(await timed(() => ask('loadWorkspace')))
  }
  const page: WorkspacePayload = JSON.parse(await ask('loadWorkspace')).payload
  for (let round = 0; round < rounds; round++) {
    page.workspaces['book-0']!.chapters[0]!.title = `第1章：改名 ${round}`
    const [sent, before] = [structuredClone(page), changes.get()!]
    times.saveMs.push(await timed(() => ask('saveWorkspace', sent)))
    times.rowsWrittenPerSave.push(changes.get()! - before)
  }
  bare.close()
  await store.close()
  return {
    loadMs: median(times.loadMs),
    bareReadMs: median(times.bareReadMs),
    saveMs: median(times.saveMs),
    rowsWrittenPerSave: Math.max(...times.rowsWrittenPerSave),
  }
}
