import type { HostChannels } from '@main/channels/types'
import type { KnowledgePort } from '@main/ports/knowledge'
import type { AiTaskPayload } from '@shared/ai/types'
import type { AnswerOf } from '@shared/channels'
import { getErrorMessage } from '@shared/logging/error-message'
import { asText } from '@shared/values'
import type { RunRelay } from '../runner/run-relay'
import type { RunningWork } from '../runner/running-work'
import { AI_CALL_FAILED, type AiTaskOutcome, TaskRun } from '../runner/task-run'
import type { TaskRunner } from '../runner/task-runner'
import { type ScreenplayArtifactStore, screenplayArtifactsOf } from './screenplay-artifacts'
import { tellingSignsOfLife } from './signs-of-life'
import { readTaskRequest, recordFailure } from './task-request'

interface TaskChannelOptions extends Pick<ScreenplayArtifactStore, 'createScreenplayArtifact'> {
  channels: HostChannels
  runner: Pick<TaskRunner, 'runAiTask'>
  knowledge: Pick<KnowledgePort, 'retrieveKnowledgeContext'>
  relay: Pick<RunRelay, 'recordRun'>
  work: RunningWork
}

type GenerateAnswer = AnswerOf<'generateAi'>

export function registerTaskChannels(options: TaskChannelOptions): void {
  const { channels, runner, knowledge, relay, work, createScreenplayArtifact } = options

  /** The result is paid for, so it reaches the page even when it cannot be stored. */
  async function deliver(request: AiTaskPayload, outcome: AiTaskOutcome): Promise<GenerateAnswer> {
    const { result } = outcome
    try {
      for (const artifact of screenplayArtifactsOf(request, outcome)) await createScreenplayArtifact(artifact)
    } catch (error) {
      return {
        success: false,
        error: getErrorMessage(error, AI_CALL_FAILED),
        result,
        meta: relay.recordRun(outcome.meta),
      }
    }
    return { success: true, result, meta: relay.recordRun(outcome.meta) }
  }

  async function order(request: AiTaskPayload, windowId: string, signal: AbortSignal): Promise<GenerateAnswer> {
    const preparation = new TaskRun(request)
    try {
      const send = () => runner.runAiTask(request, knowledge.retrieveKnowledgeContext(request), signal)
      if (signal.aborted) throw new Error('任务已被取消。')
      return await deliver(request, await work.orderOnce(request, windowId, send))
    } catch (error) {
      const { failure, meta } = recordFailure(relay, error, preparation)
      return { success: false, error: failure.message, meta, result: failure.aiPartialResult }
    }
  }

  channels.handle('generateAi', (payload, { windowId }) => {
    const request = readTaskRequest(payload)
    const id = asText(request.clientTaskId)
    return work.run((signal) => tellingSignsOfLife(channels, windowId, id, () => order(request, windowId, signal)), id)
  })

  channels.handle('cancelAiTask', (id) =>
    work.cancel(asText(id)) ? { success: true } : { success: false, error: '未找到对应的运行中任务' },
  )
}
