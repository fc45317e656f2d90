import { readFileSync } from 'node:fs'
import { ASSET_TASK_RUNNING } from '@shared/assets/kinds'
import { parseJson, trimmedList } from '@shared/values'
import { isRefusedByDisk, storageErrorMessage } from '@shared/workspace/storage-error'
import { writeFileAtomicSync } from './atomic-file'
import { sha256Of } from './file-digests'
import { logError } from './log-error'

interface OpenOrder {
  projectId: string
  /** The record that gets the result. */
  entityId?: string
  /** As the author is told of it: 角色“林晚”的声音. */
  name: string
}

interface Storing<Made, Stored> {
  /** All that the result depends on. */
  content: unknown
  store(made: Made): Promise<Stored>
}

export type OpenOrders = ReturnType<typeof createOpenOrders>

/** What was paid for and comes only to whoever waits for it. Their names stand in `file`, for the start after a crash. */
export function createOpenOrders(file: string) {
  const open = new Set<OpenOrder>()
  /** Cut off by a quit. When the browser has died, nobody was asked before. */
  const cutOff = new Set<OpenOrder>()
  /** Paid for, and refused by the disk. */
  const unstored = new Map<string, { order: OpenOrder; made: unknown }>()
  let isQuitting = false
  const namesOf = (orders: Iterable<OpenOrder>) => [...new Set([...orders].map(({ name }) => name))]

  const unstoredOrders = () => [...unstored.values()].map(({ order }) => order)

  /** The order goes on without the note, which only a crash would miss. */
  function note(): void {
    try {
      writeFileAtomicSync(file, JSON.stringify(namesOf([...cutOff, ...open, ...unstoredOrders()])), 0o600)
    } catch (error) {
      logError('[open-orders] not noted:', error)
    }
  }

  /** What the disk refuses stays in memory: whoever orders the same again gets that, and pays nothing. */
  async function makeAndStore<Made, Stored>(
    order: OpenOrder,
    make: () => Promise<Made>,
    { content, store }: Storing<Made, Stored>,
  ): Promise<Stored> {
    const { projectId, entityId, name } = order
    const key = sha256Of(JSON.stringify([projectId, entityId, content]))
    const held = unstored.get(key)
    const made = held ? (held.made as Made) : await make()
    try {
      const stored = await store(made)
      unstored.delete(key)
      return stored
    } catch (error) {
      if (!isRefusedByDisk(error)) {
        unstored.delete(key)
        throw error
      }
      unstored.set(key, { order, made })
      const advice = `${name}已经生成，只是还没有存下：之后用同样的内容再生成一次就会保存，不再收费。`
      throw new Error(`${storageErrorMessage(error)}${advice}`, { cause: error })
    }
  }

  return {
    /** As long as it runs, the project cannot be deleted, and whoever closes the studio is asked. */
    async awaiting<Made, Stored>(
      order: OpenOrder,
      make: () => Promise<Made>,
      storing: Storing<Made, Stored>,
    ): Promise<Stored> {
      open.add(order)
      note()
      try {
        return await makeAndStore(order, make, storing)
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
      const [underWay, made] = [namesOf(open), namesOf(unstoredOrders())].map((names) => names.join('、'))
      const reasons = [
        underWay && `${underWay}正在生成，现在关闭就收不到了，费用不退。`,
        made && `${made}已经生成，但磁盘没能存下，现在关闭就会失去，费用不退。`,
      ]
      if (underWay || made) throw new Error(reasons.filter(Boolean).join(''))
    },
    forgetProject({ projectId }: Pick<OpenOrder, 'projectId'>): void {
      for (const [key, { order }] of unstored) if (order.projectId === projectId) unstored.delete(key)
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
