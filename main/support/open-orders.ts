import { readFileSync } from 'node:fs'
import { ASSET_TASK_RUNNING } from '@shared/assets/kinds'
import { parseJson, trimmedList } from '@shared/values'
import { writeFileAtomicSync } from './atomic-file'
import { logError } from './log-error'

export interface OpenOrder {
  projectId: string
  /** The record that gets the result. */
  entityId?: string
  /** As the author is told of it: 角色“林晚”的声音. */
  name: string
}

export type OpenOrders = ReturnType<typeof createOpenOrders>

/** What was paid for and comes only to whoever waits for it. Their names stand in `file`, for the start after a crash. */
export function createOpenOrders(file: string) {
  const open = new Set<OpenOrder>()
  /** Cut off by a quit. When the browser has died, nobody was asked before. */
  const cutOff = new Set<OpenOrder>()
  let isQuitting = false
  const namesOf = (orders: Iterable<OpenOrder>) => [...new Set([...orders].map(({ name }) => name))]

  /** The order goes on without the note, which only a crash would miss. */
  function note(): void {
    try {
      writeFileAtomicSync(file, JSON.stringify(namesOf([...cutOff, ...open])), 0o600)
    } catch (error) {
      logError('[open-orders] not noted:', error)
    }
  }

  return {
    /** As long as `work` runs, the project cannot be deleted, and whoever closes the studio is asked. */
    async awaiting<T>(order: OpenOrder, work: () => Promise<T>): Promise<T> {
      open.add(order)
      note()
      try {
        return await work()
      } catch (error) {
        if (isQuitting) cutOff.add(order)
        throw error
      } finally {
        open.delete(order)
        note()
      }
    },
    /** From now on, what ends without its result stays noted. A quit that is then cancelled costs a needless sentence. */
    expectQuit(): void {
      isQuitting = true
    },
    refuseDeletion({ projectId }: Pick<OpenOrder, 'projectId'>): void {
      if ([...open].some((order) => order.projectId === projectId)) throw new Error(ASSET_TASK_RUNNING)
    },
    isAwaited: (record: Required<Pick<OpenOrder, 'projectId' | 'entityId'>>) =>
      [...open].some(({ projectId, entityId }) => projectId === record.projectId && entityId === record.entityId),
    refuseClosing(): void {
      if (open.size > 0) throw new Error(`${namesOf(open).join('、')}正在生成，现在关闭就收不到了，费用不退。`)
    },
    /** What the last run of the studio did not live to receive. To be asked before anything is ordered. */
    takeLost(): string[] {
      try {
        const lost = trimmedList(parseJson(readFileSync(file, 'utf8')))
        if (lost.length > 0) note()
        return lost
      } catch {
        return []
      }
    },
  }
}
