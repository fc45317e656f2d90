import type { HostChannels } from '@main/channels/types'
import type { KnowledgePort } from '@main/ports/knowledge'
import {
  EMPTY_EXPAND,
  EMPTY_VALIDATE,
  type SpiralBootstrapInput,
  type SpiralBootstrapResult,
  type SpiralPhase,
  type SpiralProgressEvent,
} from '@shared/ai/spiral'
import type { AiTaskContext, AiTaskPayload } from '@shared/ai/types'
import { getErrorMessage } from '@shared/logging/error-message'
import { normalizeNovelLength } from '@shared/projects/options'
import { asList, asText, trimmedText } from '@shared/values'
import type { RunRelay } from '../runner/run-relay'
import type { RunningWork } from '../runner/running-work'
import { AiTaskError } from '../runner/task-run'
import type { TaskRunner } from '../runner/task-runner'
import { answer, requireSettings } from './answer'

const SPIRAL_SLOT = 'spiral-bootstrap'

interface SpiralChannelOptions {
  channels: HostChannels
  runner: Pick<TaskRunner, 'runAiTask'>
  knowledge: Pick<KnowledgePort, 'retrieveKnowledgeContext'>
  relay: Pick<RunRelay, 'recordRun'>
  work: Pick<RunningWork, 'run' | 'cancel'>
}

function readSeedRequest(input: SpiralBootstrapInput): AiTaskPayload {
  const settings = requireSettings(input?.settings)
  if (!trimmedText(input.projectPremise)) throw new Error('缺少小说简介。')
  const context = {
    projectId: trimmedText(input.projectId),
    projectTitle: asText(input.projectTitle),
    projectGenre: asText(input.projectGenre),
    projectNovelLength: normalizeNovelLength(input.projectNovelLength),
    projectPremise: input.projectPremise,
    projectSkills: asList(input.projectSkills),
    selectedReferenceWorks: asList(input.selectedReferenceWorks),
  } satisfies AiTaskContext<'spiral-seed'>
  return { task: 'spiral-seed', settings, context }
}

/** Only the seed is needed: a later circle that fails is told, and left empty. */
async function runSpiralBootstrap(
  { runner, knowledge, relay }: SpiralChannelOptions,
  base: AiTaskPayload,
  report: (event: SpiralProgressEvent) => void,
  signal: AbortSignal,
): Promise<SpiralBootstrapResult> {
  const knowledgeContext = knowledge.retrieveKnowledgeContext(base)
  const record = base.context.projectId ? relay.recordRun : undefined

  async function run<Phase extends SpiralPhase>(phase: Phase, earlier: AiTaskContext<'spiral-validate'> = {}) {
    signal.throwIfAborted()
    report({ phase, status: 'running' })
    // A run writes into its request.
    const request = structuredClone({
      ...base,
      task: `spiral-${phase}` as const,
      context: { ...base.context, ...earlier },
    })
    const outcome = await runner.runAiTask(request, knowledgeContext, signal).catch((error) => {
      if (error instanceof AiTaskError) record?.(error.aiRunMeta)
      throw error
    })
    record?.(outcome.meta)
    // The phase's handler has read the reply into this shape.
    const result = outcome.result as object as SpiralBootstrapResult[Phase]
    report({ phase, status: 'done', result })
    return result
  }

  function orElse<Result>(phase: SpiralPhase, fallback: string, empty: Result) {
    return (error: unknown): Result => {
      signal.throwIfAborted()
      report({ phase, status: 'error', error: getErrorMessage(error, fallback) })
      return empty
    }
  }

  const seed = await run('seed')
  const expand = await run('expand', { spiralSeedResult: seed }).catch(orElse('expand', '展开失败', EMPTY_EXPAND))
  const validate = await run('validate', { spiralSeedResult: seed, spiralExpandResult: expand }).catch(
    orElse('validate', '校验失败', EMPTY_VALIDATE),
  )
  return { seed, expand, validate }
}

export function registerSpiralChannels(options: SpiralChannelOptions): void {
  const { channels, work } = options

  channels.handle('spiralBootstrap', (input, { windowId }) =>
    answer('spiralBootstrap', () => {
      const request = readSeedRequest(input)
      const report = (event: SpiralProgressEvent) => channels.send(windowId, 'onSpiralProgress', event)
      const spiral = (signal: AbortSignal) =>
        runSpiralBootstrap(options, request, report, signal).catch((error) => {
          throw signal.aborted ? new Error('螺旋生成已取消') : error
        })
      return work.run(spiral, SPIRAL_SLOT)
    }),
  )

  channels.handle('cancelSpiralBootstrap', () =>
    work.cancel(SPIRAL_SLOT) ? { success: true } : { success: false, error: '没有正在进行的螺旋生成' },
  )
}
