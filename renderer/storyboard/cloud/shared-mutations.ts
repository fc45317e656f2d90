// Which change of a storyboard task is still without a receipt. All tabs of an author share it: a start, retry or cancel
// whose answer was lost may have run, and none of them may send another one then.
import type { TaskAnswer } from '@shared/channels/web-edition'
import type { StoryboardMutation, StoryboardTask } from '@shared/storyboard-tasks/types'
import { asRecord, errorMessage, isOneOf } from '@shared/values'

type Answer = TaskAnswer<StoryboardTask>
type MarkerStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>
type Locks = Pick<LockManager, 'request'>

const refused = (error: string): Answer => ({ success: false, error })

/** Names the marker, and the lock under which it is written. */
export const storyboardMutationKey = (scope: string) => `vq-web-storyboard-mutation:${encodeURIComponent(scope)}`

function isMutation(value: unknown): value is StoryboardMutation {
  const { operationId, projectId, chapterId, action } = asRecord(value)
  const hasIds = [operationId, projectId, chapterId].every((id) => typeof id === 'string')
  return hasIds && isOneOf(action, ['start', 'retry', 'cancel'])
}

/** Throws a message for the user when the marker cannot be read. */
export function readStoredStoryboardMutation(storage: MarkerStorage, scope: string): StoryboardMutation | undefined {
  const stored = storage.getItem(storyboardMutationKey(scope))
  if (!stored) return undefined
  const { operation } = asRecord(JSON.parse(stored))
  if (!isMutation(operation)) throw new Error('云端分镜跨标签等待标记格式无效，已阻止新操作。')
  return operation
}

/** Answers whether the marker was that of this operation. */
function clearStoredStoryboardMutation(storage: MarkerStorage, scope: string, operationId: string): boolean {
  try {
    if (readStoredStoryboardMutation(storage, scope)?.operationId !== operationId) return false
    storage.removeItem(storyboardMutationKey(scope))
    return true
  } catch {
    return false
  }
}

export async function clearStoredStoryboardMutationWithSharedLock(
  storage: MarkerStorage | undefined,
  locks: Locks | undefined,
  scope: string,
  operationId: string,
): Promise<boolean> {
  if (!storage || !locks) return false
  try {
    return await locks.request(storyboardMutationKey(scope), () =>
      clearStoredStoryboardMutation(storage, scope, operationId),
    )
  } catch {
    return false
  }
}

interface SharedSending {
  scope: string
  mutation: StoryboardMutation
  /** The author has accepted that an earlier change may have run, too. */
  riskOverride: boolean
  send(): Promise<Answer>
  storage?: MarkerStorage
  locks?: Locks
}

async function sendUnderLock(
  { scope, mutation, riskOverride, send }: SharedSending,
  storage: MarkerStorage,
): Promise<Answer> {
  let held: StoryboardMutation | undefined
  try {
    held = readStoredStoryboardMutation(storage, scope)
  } catch (error) {
    return refused(errorMessage(error, '无法读取跨标签等待标记，已阻止操作。'))
  }
  if (held && !riskOverride) {
    return refused(
      '另一标签页存在尚未核实的分镜操作。请先对账；如仍需继续，必须在本标签页明确确认并承担并行/重复操作风险。',
    )
  }
  try {
    storage.setItem(storyboardMutationKey(scope), JSON.stringify({ operation: mutation }))
  } catch {
    return refused('无法保存跨标签等待标记，已阻止分镜操作。')
  }
  let answer: Answer
  try {
    answer = await send()
  } catch {
    return { ...refused('分镜操作回执未知；跨标签等待标记已保留，请先重连对账。'), unknown: true } as Answer
  }
  if (answer.success || !answer.unknown) clearStoredStoryboardMutation(storage, scope, mutation.operationId)
  return answer
}

/** Sends a change while no other tab does, and leaves a marker for as long as its outcome is unknown. Never rejects. */
export async function mutateStoryboardWithSharedLock(sending: SharedSending): Promise<Answer> {
  let { storage, locks } = sending
  try {
    storage ??= globalThis.localStorage
    locks ??= globalThis.navigator?.locks
  } catch {
    return refused('无法访问跨标签写锁或本地存储，已阻止分镜操作。')
  }
  if (!storage || !locks) return refused('当前浏览器缺少可靠的同源跨标签写锁或本地存储，已阻止分镜操作。')
  const reached = storage
  let hasEntered = false
  try {
    return await locks.request(storyboardMutationKey(sending.scope), () => {
      hasEntered = true
      return sendUnderLock(sending, reached)
    })
  } catch {
    return refused(hasEntered ? '分镜操作失败，状态保守保留；请先对账。' : '无法取得同源跨标签写锁，分镜操作尚未发送。')
  }
}

/** Forgets a change that this tab was waiting for, if it still is that one. */
export function releaseUnknownStoryboardMutation(
  unresolved: Map<string, StoryboardMutation>,
  scope: string,
  expected: StoryboardMutation,
): boolean {
  return unresolved.get(scope) === expected && unresolved.delete(scope)
}
