import { hasDesktopBridge } from '@renderer/platform/api'
import { sharedCloudSession } from '@renderer/store/cloud-session'
import { errorMessage, parseJson, recordList, type UnknownRecord } from '@shared/values'

/**
 * Unfinished work that must outlast its page, a reload and a quit, but is no part of the workspace yet.
 * It lies in page storage; `read` gives a stored entry its shape, or drops it. In a browser, which authors may share, each
 * account has its own.
 */
export function createKeptList<Entry extends { id: string }>(
  name: string,
  read: (stored: UnknownRecord) => Entry | undefined,
) {
  const storageKey = () => (hasDesktopBridge() ? name : `${name}:${sharedCloudSession.value?.user.id ?? ''}`)
  const list = (): Entry[] =>
    recordList(parseJson(localStorage.getItem(storageKey()))).flatMap((one) => read(one) ?? [])
  const without = (id: string) => list().filter((entry) => entry.id !== id)

  function write(entries: Entry[]): boolean {
    try {
      localStorage.setItem(storageKey(), JSON.stringify(entries))
      return true
    } catch (error) {
      console.warn(`[${name}] not kept:`, errorMessage(error))
      return false
    }
  }

  return {
    /** The one kept last comes first. */
    list,
    /** False when the storage is full. */
    keep: (entry: Entry) => write([entry, ...without(entry.id)]),
    forget: (id: string) => void write(without(id)),
  }
}
