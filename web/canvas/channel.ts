import { CANVAS_CHANNEL_NAME } from '@shared/canvas/storyboard-handoff'
import { asRecord, isRecord, trimmedText } from '@shared/values'
import type { WebContext } from '../core/context'

const TEXTS = ['chapterId', 'mode', 'documentId', 'workflowId']
const NUMBERS = ['count', 'revision']

const isPlain = (value: object) => [Object.prototype, null].includes(Object.getPrototypeOf(value))

/**
 * The channel between the studio's tabs and the canvas page. It is open while somebody listens or a canvas is open, and
 * belongs to one session: nothing of another account passes.
 */
export function createCanvasChannel(context: WebContext, isAuthorized: (projectId: string) => boolean) {
  const { captureFence, isFenceValid, getSessionScopeKey, notify } = context
  let channel: BroadcastChannel | undefined

  function receive(message: unknown, fence: ReturnType<typeof captureFence>): void {
    if (!isFenceValid(fence) || !isRecord(message) || !isPlain(message)) return
    if (message.scopeKey !== getSessionScopeKey()) return
    const projectId = trimmedText(message.projectId) || trimmedText(asRecord(message.scope).projectId)
    const type = trimmedText(message.type)
    if (!projectId || !type || !isAuthorized(projectId) || type === 'inject-storyboard') return
    const told = Object.entries(message).filter(
      ([name, value]) =>
        (TEXTS.includes(name) && typeof value === 'string') || (NUMBERS.includes(name) && Number.isFinite(value)),
    )
    notify('onVqCanvasEvent', { type, projectId, ...Object.fromEntries(told) }, fence)
  }

  function open(): BroadcastChannel | undefined {
    if (channel) return channel
    const create =
      context.createBroadcastChannel ??
      (typeof BroadcastChannel === 'undefined' ? undefined : (name: string) => new BroadcastChannel(name))
    try {
      channel = create?.(CANVAS_CHANNEL_NAME)
    } catch {
      return undefined
    }
    const fence = captureFence()
    channel?.addEventListener('message', ({ data }) => receive(data, fence))
    return channel
  }

  return {
    open,
    post: (message: object): void => open()?.postMessage({ ...message, scopeKey: getSessionScopeKey() }),
    close(): void {
      channel?.close()
      channel = undefined
    },
  }
}
