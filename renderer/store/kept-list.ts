import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { sharedCloudSession } from '@renderer/store/cloud-session'
import { asRecord, errorMessage, finiteNumber, parseJson, recordList, type UnknownRecord } from '@shared/values'

/** `serial` counts the writes of a list. One of an earlier version of the studio has none. */
function readStored(text: unknown) {
  const stored = parseJson(text)
  const { serial, entries = stored } = asRecord(stored)
  return { serial: finiteNumber(serial) ?? 0, entries: recordList(entries) }
}

const warnOf = (key: string) => (error: unknown) => console.warn(`[${key}] not kept:`, errorMessage(error))

function tellHost(name: string, text: string): void {
  platformApi.writeKeptList({ name, text }).catch(warnOf(name))
}

/**
 * Page storage that the host has as well, on the desktop. The browser takes its time to write, and what the author typed
 * last would not outlast a quit on a busy machine; and no backup has what lies in the browser's profile alone.
 */
export const keptStorage = {
  getItem: (key: string) => localStorage.getItem(key),
  setItem(key: string, text: string): void {
    if (hasDesktopBridge()) tellHost(key, text)
    localStorage.setItem(key, text)
  },
  removeItem(key: string): void {
    if (hasDesktopBridge() && localStorage.getItem(key) !== null) tellHost(key, '')
    localStorage.removeItem(key)
  },
}

/** False when the storage is full. */
export function keepRecord(key: string, record: UnknownRecord): boolean {
  try {
    keptStorage.setItem(key, JSON.stringify({ ...record, serial: readStored(localStorage.getItem(key)).serial + 1 }))
    return true
  } catch (error) {
    warnOf(key)(error)
    return false
  }
}

/**
 * Before any list is read: page storage is behind when the browser has died, and the host when that has. A data folder that
 * came back from a backup has no page storage at all. What stands only there goes to the host, for the next backup.
 */
export async function restoreKeptLists(): Promise<void> {
  try {
    const answer = await platformApi.readKeptLists()
    if (!answer.success) return
    const { lists } = answer
    for (const [name, text] of Object.entries(lists)) {
      const stored = localStorage.getItem(name)
      const isBehind = stored === null || readStored(stored).serial < readStored(text).serial
      if (text && isBehind) localStorage.setItem(name, text)
    }
    for (const [name, text] of Object.entries({ ...localStorage })) if (text !== lists[name]) tellHost(name, text)
  } catch (error) {
    console.warn('[kept-lists] not restored:', errorMessage(error))
  }
}

/** In a browser, which authors may share, each account has its own. */
export const accountKey = (name: string) =>
  hasDesktopBridge() ? name : `${name}:${sharedCloudSession.value?.user.id ?? ''}`

/**
 * Unfinished work that must outlast its page, a reload and a quit, but is no part of the workspace yet.
 * `read` gives a stored entry its shape, or drops it. Page storage is small, and has more to hold than `maxLength` of one
 * list: what was kept first goes first.
 */
export function createKeptList<Entry extends { id: string }>(
  name: string,
  read: (stored: UnknownRecord) => Entry | undefined,
  maxLength?: number,
) {
  const list = (): Entry[] =>
    readStored(localStorage.getItem(accountKey(name))).entries.flatMap((one) => read(one) ?? [])
  const without = (...ids: string[]) => list().filter(({ id }) => !ids.includes(id))
  function write(all: Entry[]): boolean {
    let length = 0
    const entries = maxLength ? all.filter((one) => (length += JSON.stringify(one).length) <= maxLength) : all
    return keepRecord(accountKey(name), { entries })
  }

  return {
    /** What was kept last comes first. */
    list,
    /** False when the storage is full. */
    keep: (...entries: Entry[]) => write([...entries, ...without(...entries.map(({ id }) => id))]),
    forget: (...ids: string[]) => void (list().some(({ id }) => ids.includes(id)) && write(without(...ids))),
  }
}
