import { AiTaskError } from '@main/ai/runner/task-run'
import type { AiService } from '@main/ai/service'
import type { CloudClient } from '@main/cloud/client'
import type { AiResultOf } from '@shared/ai/tasks/table'
import type { AiSettingsInput, AiTaskResult } from '@shared/ai/types'
import { isSamePayer } from '@shared/cloud/scope'
import type { AskAi, MarketTask } from './analysis'

/** The kind's handler has read the model's reply into this shape. */
const resultOf = <Kind extends MarketTask>(result: AiTaskResult) => result as AiResultOf<Kind>

export type AccountReader = Pick<CloudClient, 'getDuskmerePublicSession'>

/** Whatever a task has cost goes into the project's call log. Whoever has begun a book pays for it, and nobody else. */
export function createAskWith(ai: Pick<AiService, 'runAiTask' | 'recordRun'>, cloud: AccountReader) {
  const readAccount = () => cloud.getDuskmerePublicSession().catch(() => null)
  return (settings: AiSettingsInput, signal: AbortSignal): AskAi => {
    const payer = readAccount()
    return async <Kind extends MarketTask>(task: Kind, context: object) => {
      const [began, now] = [await payer, await readAccount()]
      if (began && now && !isSamePayer(began, now)) {
        throw new Error('登录的账号或团队换了，拆书停在这里。重试由现在的账号或团队付费。')
      }
      try {
        const request = { task, settings: { ...settings }, context: { ...context } }
        const { result, meta } = await ai.runAiTask(request, undefined, signal)
        ai.recordRun(meta)
        return resultOf<Kind>(result)
      } catch (error) {
        signal.throwIfAborted()
        if (error instanceof AiTaskError) ai.recordRun(error.aiRunMeta)
        throw error
      }
    }
  }
}
