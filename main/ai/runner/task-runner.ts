import { extractJsonObject, needsSalvage } from '@shared/ai/extract-json'
import type { StreamHandlers } from '@shared/ai/generation'
import { filterRefusal } from '@shared/ai/refusal'
import { withoutRefusals } from '@shared/ai/reply-checks'
import { ADAPTATION_TASK_NAMES, ONE_SHOT_AGENT_TASKS } from '@shared/ai/task-kinds'
import type { TaskStreamHandlers } from '@shared/ai/tools'
import type { AiTaskPayload, AiTaskResult, KnowledgeContext } from '@shared/ai/types'
import { asList, asRecord, isOneOf } from '@shared/values'
import { type AgentPorts, runAgentTask } from '../agent/agent-task'
import type { GetTaskHandler } from '../tasks/registry'
import { createDraftFollowUps } from './draft-follow-ups'
import { runHandlerTask } from './handler-task'
import { prepareTask } from './prepare'
import type { RunRelay } from './run-relay'
import type { RunningWork } from './running-work'
import { type AiTaskOutcome, type PreparedTask, TaskRun } from './task-run'

const ADAPTATION_LISTS = ['candidates', 'stages', 'cards', 'characters', 'relationships']

function salvage({ handler, input }: PreparedTask, replyText: string): object | undefined {
  try {
    return withoutRefusals(handler, handler.normalize(JSON.stringify(extractJsonObject(replyText)), input), replyText)
  } catch {
    return undefined
  }
}

/** What a failed adaptation task still found, so that a long analysis need not start from nothing. */
function recoverAdaptationPartialResult(
  prepared: PreparedTask,
  replyText: string,
  lastResult?: object,
): AiTaskResult | undefined {
  if (!isOneOf(prepared.handler.name, ADAPTATION_TASK_NAMES)) return undefined
  const partial = [salvage(prepared, replyText), lastResult]
    .map(asRecord)
    .find((result) => ADAPTATION_LISTS.some((list) => asList(result[list]).length > 0))
  return partial && { ...partial, __partial: true }
}

export interface TaskRunnerOptions extends AgentPorts {
  getTaskHandler: GetTaskHandler
  work: Pick<RunningWork, 'run'>
  relay: Pick<RunRelay, 'recordRun'>
  /** Bills every cloud request made inside `action` to the project. */
  withBillingProject<T>(projectId: string, action: () => Promise<T>): Promise<T>
}

/** At the limit or by the provider's filter. Whether JSON came to its end it shows itself; of a text only its stream can tell. */
function withCutMark({ details, replyText }: TaskRun, { handler }: PreparedTask, result: AiTaskResult): AiTaskResult {
  const lacksEnd = handler.outputType === 'json' ? needsSalvage(replyText) : details.streamCompleted === false
  if (details.finishReason === 'content-filter') return { ...result, truncated: true, refusal: filterRefusal() }
  return lacksEnd || details.finishReason === 'length' ? { ...result, truncated: true } : result
}

export type TaskRunner = ReturnType<typeof createTaskRunner>

/**
 * Turns a request into a checked result and its record, or fails with an `AiTaskError`.
 * A run writes into the settings and the context of its request, so every run needs a request of its own.
 */
export function createTaskRunner(options: TaskRunnerOptions) {
  const { model, getTaskHandler, withBillingProject } = options
  const followUps = createDraftFollowUps(options)

  function execute(run: TaskRun, produce: (prepared: PreparedTask) => Promise<object>): Promise<AiTaskOutcome> {
    return withBillingProject(run.projectId, async () => {
      let prepared: PreparedTask | undefined
      try {
        prepared = await prepareTask(options, getTaskHandler, run)
        const produced = asRecord(await produce(prepared))
        const result = withCutMark(run, prepared, produced)
        const outcome = run.succeed(result)
        // A text handler may have tidied the reply, and pages read the text rather than the result.
        if (prepared.handler.outputType === 'text' && outcome.text.trim() && typeof result.content === 'string') {
          outcome.text = result.content
        }
        followUps.finish(run, prepared, outcome.text, result)
        return outcome
      } catch (error) {
        followUps.fail(run)
        const { request, settings = request.settings, usedSkills } = run
        if (!run.signal?.aborted)
          model.log.logError('TASK', settings, request.task, error, run.elapsedMs, { usedSkills })
        throw run.fail(error, prepared && recoverAdaptationPartialResult(prepared, run.replyText, run.lastResult))
      }
    })
  }

  return {
    runAiTask(request: AiTaskPayload, knowledgeContext?: KnowledgeContext, signal?: AbortSignal) {
      const run = new TaskRun(request, knowledgeContext, signal)
      const usesTools = isOneOf(request.task, ONE_SHOT_AGENT_TASKS)
      return execute(run, (prepared) =>
        usesTools ? runAgentTask(options, run, prepared) : runHandlerTask(model, run, prepared),
      )
    },

    runStreamedAiTask(
      request: AiTaskPayload,
      knowledgeContext: KnowledgeContext | undefined,
      signal: AbortSignal,
      handlers: StreamHandlers,
    ) {
      const run = new TaskRun(request, knowledgeContext, signal)
      return execute(run, (prepared) => runHandlerTask(model, run, prepared, run.hearing(handlers)))
    },

    runStreamingAgentTask(
      request: AiTaskPayload,
      knowledgeContext: KnowledgeContext | undefined,
      signal: AbortSignal,
      handlers: TaskStreamHandlers,
    ) {
      const run = new TaskRun(request, knowledgeContext, signal)
      return execute(run, (prepared) => runAgentTask(options, run, prepared, run.hearing(handlers)))
    },
  }
}
