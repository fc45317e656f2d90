import { readFile, rename } from 'node:fs/promises'
import { writePrivateFile } from '@main/support/atomic-file'
import { createGate } from '@shared/async/gate'
import {
  asRecord,
  asText,
  errorCode,
  isRecord,
  nowIso,
  parseJson,
  recordList,
  type UnknownRecord,
} from '@shared/values'

interface ImageClaim {
  projectId: string
  targetType: string
  targetId: string
  claimedAt: string
  outputCount: number
  /** No later recovery may bring the images into the workspace. Once set, it stays. */
  suppressed: boolean
}

/** Its pictures may still come, or have come and could not be stored. */
export interface OpenImageOrder {
  taskId: string
  /** The id under which it was sent last. */
  sentId: string
  /** Tells apart what was asked for, and by which account. */
  content: string
  /** It has come before, and could not be stored. */
  isDrawn: boolean
}

/** It outlives the projects: one that comes back from the cloud must not get its old pictures once more. */
export interface RecoverableImageLedger {
  version: 1
  /** The project ids by the ids of this machine's own orders. Those of the account's other machines are theirs to collect. */
  ordered: Record<string, string>
  open: OpenImageOrder[]
  /** By cloud task id: the tasks whose images were taken, or dropped on purpose. */
  claimed: Record<string, ImageClaim>
  /** By account, team and project: how far the list of new tasks has been scanned. Another account's has other tasks. */
  scanCursors: Record<string, string>
}

interface ClaimInput extends Pick<ImageClaim, 'projectId' | 'targetType' | 'targetId'> {
  taskId: string
  /** The id under which this machine has ordered it. */
  sentId?: string
  outputCount?: number
  suppressed?: boolean
}

function toClaim(value: unknown): ImageClaim {
  const { projectId, targetType, targetId, claimedAt, outputCount, suppressed } = asRecord(value)
  const hasCount = typeof outputCount === 'number' && Number.isSafeInteger(outputCount) && outputCount > 0
  return {
    projectId: asText(projectId),
    targetType: asText(targetType),
    targetId: asText(targetId),
    claimedAt: asText(claimedAt),
    outputCount: hasCount ? outputCount : 1,
    suppressed: suppressed === true,
  }
}

const toOpenOrder = ({ taskId, sentId, content, isDrawn }: UnknownRecord): OpenImageOrder => ({
  taskId: asText(taskId),
  sentId: asText(sentId),
  content: asText(content),
  isDrawn: isDrawn === true,
})

function readMap<Value>(value: unknown, read: (entry: unknown) => Value): Record<string, Value> {
  return Object.fromEntries(Object.entries(asRecord(value)).map(([key, entry]) => [key, read(entry)]))
}

/** A file that cannot be read is not an empty one: overwriting it would bring canceled images back. */
async function readLedger(file: string): Promise<RecoverableImageLedger> {
  const text = await readFile(file, 'utf8').catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return '{}'
    throw error
  })
  const stored = parseJson(text)
  if (!isRecord(stored)) await rename(file, `${file}.broken-${Date.now()}`)
  const { ordered, open, claimed, scanCursors } = asRecord(stored)
  return {
    version: 1,
    ordered: readMap(ordered, asText),
    open: recordList(open).map(toOpenOrder),
    claimed: readMap(claimed, toClaim),
    scanCursors: readMap(scanCursors, asText),
  }
}

export function createImageLedger(file: string) {
  const access = createGate(1)
  let ledger: RecoverableImageLedger | undefined

  const load = async () => (ledger ??= await readLedger(file))

  function change(changesOf: (ledger: RecoverableImageLedger) => Partial<RecoverableImageLedger>): Promise<void> {
    return access.run(async () => {
      const before = await load()
      const after = { ...before, ...changesOf(before) }
      await writePrivateFile(file, `${JSON.stringify(after, null, 2)}\n`)
      ledger = after
    })
  }

  return {
    loadLedger: () => access.run(load),

    /** Before it is sent: afterwards may be too late. One that was stopped is wanted again, and looked for from the start. */
    noteImageOrder: (order: OpenImageOrder, projectId: string) =>
      change(({ ordered, open, claimed: { [order.sentId]: stopped, ...claimed }, scanCursors }) => ({
        ordered: { ...ordered, [order.sentId]: projectId },
        open: [...open.filter(({ taskId }) => taskId !== order.taskId), order],
        claimed,
        scanCursors: stopped ? {} : scanCursors,
      })),

    /** Nothing more comes of the order that was sent under one of these ids: who asks again wants a further picture. */
    async settleImageOrder(...ids: string[]): Promise<void> {
      const isSettled = ({ sentId }: OpenImageOrder) => ids.includes(sentId)
      const { open } = await access.run(load)
      if (open.some(isSettled)) await change((now) => ({ open: now.open.filter((order) => !isSettled(order)) }))
    },

    async markRecoverableDesktopImageTaskClaimed(input: ClaimInput): Promise<void> {
      const taskId = input.taskId.trim()
      if (!taskId) return
      await change(({ ordered, claimed }) => {
        const { [input.sentId ?? '']: projectId, ...others } = ordered
        // Nobody looks for what was not ordered. Each change writes the whole ledger, and there will be tens of thousands.
        if (projectId && !input.suppressed && !claimed[taskId]) return { ordered: others }
        const suppressed = input.suppressed || claimed[taskId]?.suppressed
        return { claimed: { ...claimed, [taskId]: toClaim({ ...input, claimedAt: nowIso(), suppressed }) } }
      })
    },

    async setRecoverableDesktopImageScanCursor(list: string, cursor: string): Promise<void> {
      if (!list.trim() || !cursor.trim()) return
      await change(({ scanCursors }) => ({ scanCursors: { ...scanCursors, [list.trim()]: cursor.trim() } }))
    },

    /** Resolves when no write is under way. */
    ledgerSettled: () => access.run(() => {}),
  }
}
