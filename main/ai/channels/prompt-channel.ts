import type { HostChannels } from '@main/channels/types'
import { REASONING_EFFORTS } from '@shared/ai/generation'
import type { PreparedPrompt } from '@shared/ai/types'
import { failureStatus, requestedRetryDelay } from '@shared/extraction/retry'
import { asRecord, asText, finiteNumber, isOneOf } from '@shared/values'
import { createTaskGenerator } from '../runner/generate'
import { TaskRun } from '../runner/task-run'
import type { TaskRunnerOptions } from '../runner/task-runner'
import { tellingSignsOfLife } from './signs-of-life'
import { readTaskRequest } from './task-request'

interface PromptChannelOptions extends Pick<TaskRunnerOptions, 'model' | 'work' | 'relay' | 'withBillingProject'> {
  channels: HostChannels
}

/** For pages that build the prompt and read the reply by themselves. The call is recorded like any other. */
export function registerPromptChannel({ channels, model, relay, work, withBillingProject }: PromptChannelOptions) {
  async function ask(payload: PreparedPrompt, signal: AbortSignal) {
    const { projectId, prompt, maxTokens, effort } = payload
    const { system, user } = asRecord(prompt)
    const context = { projectId: asText(projectId) }
    const request = readTaskRequest({ task: payload.task, settings: payload.settings, context })
    const run = new TaskRun(request, undefined, signal)
    try {
      await model.prepareAiTaskModelRuntime(request)
      const settings = model.normalizeSettings(request.settings)
      run.settings = settings
      model.validateSettings(settings)
      const generator = createTaskGenerator(model, run, {
        handler: { outputType: 'text' },
        settings,
        prompt: { system: asText(system), user: asText(user) },
        maxTokens: finiteNumber(maxTokens),
      })
      const result = await generator.ask(isOneOf(effort, REASONING_EFFORTS) ? effort : undefined)
      return { success: true as const, result, meta: relay.recordRun(run.succeed({ content: result.text }).meta) }
    } catch (error) {
      const failure = run.fail(error)
      relay.recordRun(failure.aiRunMeta)
      const { message } = failure
      return {
        success: false as const,
        error: message,
        status: failureStatus(failure),
        retryAfterMs: requestedRetryDelay(failure),
      }
    }
  }

  channels.handle('askWritingModel', (payload, { windowId }) => {
    if (!asText(asRecord(payload?.prompt).user).trim()) throw new Error('缺少提示词。')
    const id = asText(payload.clientTaskId)
    return withBillingProject(asText(payload.projectId), () =>
      work.run((signal) => tellingSignsOfLife(channels, windowId, id, () => ask(payload, signal)), id),
    )
  })
}
