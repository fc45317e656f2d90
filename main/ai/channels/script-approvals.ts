import type { HostChannels } from '@main/channels/types'
import type { AiStreamEventBody } from '@shared/ai/types'
import type { SkillScriptRequest } from '@shared/skills/types'
import { asRecord, asText, uniqueId } from '@shared/values'

/** A page that was reloaded answers no more; its conversation then goes on without the script. */
const PATIENCE_MS = 10 * 60_000

/** Asks the page of a conversation whether a script may run. Only that page's answer counts. */
export function createScriptApprovals(channels: HostChannels) {
  const waiting = new Map<string, { windowId: string; answer(isAllowed: boolean): void }>()

  channels.handle('answerSkillScript', (payload, { windowId }) => {
    const { approvalId, isAllowed } = asRecord(payload)
    const asked = waiting.get(asText(approvalId))
    if (asked?.windowId !== windowId) return { success: false, error: '这个脚本已不再等待确认' }
    asked.answer(isAllowed === true)
    return { success: true }
  })

  return (windowId: string, send: (event: AiStreamEventBody) => void) =>
    (request: SkillScriptRequest, signal?: AbortSignal) =>
      new Promise<boolean>((resolve) => {
        const approvalId = uniqueId('script')
        const decline = () => answer(false)
        const limit = setTimeout(decline, PATIENCE_MS)
        function answer(isAllowed: boolean): void {
          clearTimeout(limit)
          signal?.removeEventListener('abort', decline)
          waiting.delete(approvalId)
          resolve(isAllowed && !signal?.aborted)
        }
        waiting.set(approvalId, { windowId, answer })
        signal?.addEventListener('abort', decline)
        if (signal?.aborted) decline()
        else send({ type: 'script_proposed', approvalId, ...request })
      })
}
