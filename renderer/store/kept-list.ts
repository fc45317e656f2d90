import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { sharedCloudSession } from '@renderer/store/cloud-session'
import { asRecord, errorMessage, finiteNumber, parseJson, recordList, type UnknownRecord } from '@shared/values'

/** `serial` counts the writes of a list. One of an earlier version of the studio has none. */
function readStored(text: unknown) {
  const stored = parseJson(text)
  const { serial, entries = stored } = asRecord(stored)
  return { serial: finiteNumber(serial) ?? 0, entries: recordList(entries) }
}

/**
 * Puts a record into page storage, and on the desktop also with the host, which writes it at once. The browser takes its
 * time, and what the author typed last would not outlast a quit on a busy machine. False when the storage is full.
 */
export function keepRecord(key: string, record: UnknownRecord): boolean {
  const warn = (error: unknown) => console.warn(`[${key}] not kept:`, errorMessage(error))
  const text = JSON.stringify({ ...record, serial: readStored(localStorage.getItem(key)).serial + 1 })
  if (hasDesktopBridge()) platformApi.writeKeptList({ name: key, text }).catch(warn)
  try {
    localStorage.setItem(key, text)
    return true
  } catch (error) {
    warn(error)
    return false
  }
}

/** Before any list is read: page storage is behind when the browser has died, and the host when that has. */
export async function restoreKeptLists(): Promise<void> {
  try {
    const answer = await platformApi.readKeptLists()
    for (const [name, text] of Object.entries((answer.success && answer.lists) || {})) {
      const isBehind = readStored(localStorage.getItem(name)).serial < readStored(text).serial
      if (isBehind) localStorage.setItem(name, text)
    }
  } catch (error) {
    console.warn('[kept-lists] not restored:', errorMessage(error))
  }
}

/**
 * Unfinished work that must outlast its page, a reload and a quit, but is no part of the workspace yet.
 * `read` gives a stored entry its shape, or drops it.
 * In a browser, which authors may share, each account has its own.
 */
export function createKeptList<Entry extends { id: string }>(
  name: string,
  read: (stored: UnknownRecord) => Entry | undefined,
) {
  const storageKey = () => (hasDesktopBridge() ? name : `${name}:${sharedCloudSession.value?.user.id ?? ''}`)
  const list = (): Entry[] => readStored(localStorage.getItem(storageKey())).entries.flatMap((one) => read(one) ?? [])
  const without = (id: string) => list().filter((entry) => entry.id !== id)
  const write = (entries: Entry[]) => keepRecord(storageKey(), { entries })

  return {
    /** The one kept last comes first. */
    list,
    /** False when the storage is full. */
    keep: (entry: Entry) => write([entry, ...without(entry.id)]),
    forget: (id: string) => void write(without(id)),
  }
}
