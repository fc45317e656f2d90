import { AiTaskError } from '@main/ai/runner/task-run'
import type { AiService } from '@main/ai/service'
import type { KnowledgePort } from '@main/ports/knowledge'
import type { AiSettingsInput, AiTaskPayload } from '@shared/ai/types'
import { withTimeLimit } from '@shared/async/waits'
import { AI_TIMEOUT_SECONDS_RANGE, DEFAULT_AI_TIMEOUT_SECONDS } from '@shared/settings/normalize'
import { clampedNumber, isRecord } from '@shared/values'
import type { Generate } from './service'

export interface GeneratorPorts {
  ai: Pick<AiService, 'runAiTask' | 'recordRun'>
  knowledge: Pick<KnowledgePort, 'retrieveKnowledgeContext'>
}

/** One attempt at a step, under its deadline. Whatever it cost goes into the project's call log. */
export function createStepGenerator({ ai, knowledge }: GeneratorPorts, settings?: AiSettingsInput): Generate {
  return async ({ task, context }, signal) => {
    if (!isRecord(settings)) throw new Error('缺少模型设置')
    const request: AiTaskPayload = {
      task,
      settings: { ...settings },
      context: { ...context, assetExtractionRun: true },
    }
    const { min, max } = AI_TIMEOUT_SECONDS_RANGE
    const seconds = clampedNumber(settings.aiTimeoutSeconds, min, max, DEFAULT_AI_TIMEOUT_SECONDS)
    const deadline = new AbortController()
    const outcome = ai.runAiTask(
      request,
      knowledge.retrieveKnowledgeContext(request),
      AbortSignal.any([signal, deadline.signal]),
    )
    outcome.then(
      ({ meta }) => ai.recordRun(meta),
      (error) => error instanceof AiTaskError && !signal.aborted && ai.recordRun(error.aiRunMeta),
    )
    const { result } = await withTimeLimit(outcome, seconds * 1000, () => {
      deadline.abort(new Error('提取分片请求超时'))
      return deadline.signal.reason
    })
    return result
  }
}
