// Characters, outlines and all else but texts that were changed while the backend was away. They lie in a database, and in
// page storage too, since that is all that a page can still write when it ends. The next load brings them on.
import { applyChange } from '@shared/changes/apply-change'
import { overwrittenTexts } from '@shared/changes/overwritten-texts'
import type { Change, ContestedField } from '@shared/changes/types'
import { asRecord, errorMessage, finiteNumber, isRecord, isSameValue, parseJson } from '@shared/values'
import type { Works, WorkspacePayload } from '@shared/workspace/types'
import { Dexie, type Table } from 'dexie'
import type { DraftIdentity } from '../core/identity'
import { PAGE_ID } from '../core/requests'
import { notePutAside } from './put-aside'

// Page storage reaches the disk only some seconds later, and a browser that is killed before that forgets it. What is
// written here stays.

interface Row {
  key: string
  json: string
}

let opening: Promise<Table<Row, string> | undefined> | undefined

/** Nothing when the browser keeps no databases, or will not open this one. */
function openRows(): Promise<Table<Row, string> | undefined> {
  async function open() {
    if (typeof indexedDB === 'undefined') return undefined
    const database = new Dexie('plotvane-unsaved-records', { chromeTransactionDurability: 'strict' })
    database.version(1).stores({ records: 'key' })
    const isOpen = await database.open().then(
      () => true,
      () => false,
    )
    return isOpen ? database.table<Row, string>('records') : undefined
  }
  opening ??= open()
  return opening
}

/** Calls take effect in their order. */
async function putRow(key: string, json: string): Promise<void> {
  const rows = await openRows()
  if (!rows) throw new Error('the browser keeps no database')
  await rows.put({ key, json })
}

async function deleteRow(key: string): Promise<void> {
  await (await openRows())?.delete(key)
}

async function readRows(): Promise<Row[]> {
  return (await (await openRows())?.toArray()) ?? []
}

const KEY_PREFIX = 'plotvane:unsaved-records:'
const ownKey = KEY_PREFIX + PAGE_ID

const RECORDS = 'records'

const logFailure = (error: unknown) => console.error('[web] unsaved records cannot be put aside:', errorMessage(error))
let isStaged = false

function forget(key: string): Promise<void> {
  localStorage.removeItem(key)
  return deleteRow(key).catch(logFailure)
}

export function stageRecords(identity: DraftIdentity | undefined, change: Change<Works> | undefined): void {
  if (!identity || !change) {
    if (isStaged) void forget(ownKey)
    isStaged = false
    notePutAside(RECORDS, true)
    return
  }
  isStaged = true
  const json = JSON.stringify({ identity, change, stagedAt: Date.now() })
  const inDatabase = putRow(ownKey, json).then(
    () => true,
    (error) => logFailure(error) ?? false,
  )
  try {
    localStorage.setItem(ownKey, json)
    notePutAside(RECORDS, true)
  } catch (error) {
    logFailure(error)
    void inDatabase.then((isWritten) => notePutAside(RECORDS, isWritten))
  }
}

function isChange(value: unknown): value is Change<Works> {
  const { base, own } = asRecord(value)
  return isRecord(base) && isRecord(own)
}

/** Of a page that has put aside in both places, the later one. */
async function waitingFor(identity: DraftIdentity) {
  const inDatabase = await readRows().catch((error) => {
    logFailure(error)
    return []
  })
  const inPageStorage = Object.keys(localStorage)
    .filter((key) => key.startsWith(KEY_PREFIX))
    .map((key) => ({ key, json: localStorage.getItem(key) }))
  const waiting = new Map<string, { key: string; stagedAt: number; change: Change<Works> }>()
  for (const { key, json } of [...inDatabase, ...inPageStorage]) {
    const { identity: owner, change, stagedAt: time } = asRecord(parseJson(json))
    const stagedAt = finiteNumber(time) ?? 0
    if (!isSameValue(owner, identity) || !isChange(change) || stagedAt < (waiting.get(key)?.stagedAt ?? 0)) continue
    waiting.set(key, { key, stagedAt, change })
  }
  return [...waiting.values()]
}

/** The books in which something was put aside for this author. Over a payload without them, it would be lost. */
export async function booksWithUnsavedRecords(identity: DraftIdentity): Promise<string[]> {
  const waiting = await waitingFor(identity)
  return waiting.flatMap(({ change: { base, own } }) => Object.keys({ ...base.workspaces, ...own.workspaces }))
}

/** The payload with what was put aside for this author. Until `save` has taken that, it waits on. */
export async function withUnsavedRecords(
  identity: DraftIdentity,
  payload: WorkspacePayload,
  save: (payload: WorkspacePayload) => Promise<boolean>,
): Promise<WorkspacePayload> {
  const waiting = await waitingFor(identity)
  if (waiting.length === 0) return payload
  // What was saved elsewhere meanwhile stands. The backend keeps what had been written here in the same place.
  const lost: ContestedField[] = []
  const merged = waiting.reduce((now, { change }) => {
    const { value, contested } = applyChange(now, change, { late: 'yields' })
    lost.push(...contested.map((field) => ({ ...field, now: field.own })))
    return value
  }, payload)
  const texts = overwrittenTexts(lost, merged, []).filter(({ projectId }) => merged.workspaces[projectId])
  if (!(await save(texts.length > 0 ? { ...merged, __overwrittenTexts: texts } : merged))) return payload
  await Promise.all(waiting.map(({ key }) => forget(key)))
  return merged
}
