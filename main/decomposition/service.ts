import { describeJobRun } from '@main/ai/runner/job-run'
import type { HostChannels } from '@main/channels/types'
import type { CloudClient } from '@main/cloud/client'
import { type Payer, withOnePayer } from '@main/cloud/payer'
import { createWritingGateway, type WritingGatewayFetch } from '@main/cloud/writing/gateway'
import type { AiLog } from '@main/ports/model'
import { createWorkerClient, startWorker, WorkerExitError } from '@main/support/workers'
import type { AiRunEvent } from '@shared/ai/types'
import { DecompositionCommandSchema, describeIssues } from '@shared/decomposition/schemas'
import type { DecompositionJob, DecompositionModel, DecompositionResults } from '@shared/decomposition/types'
import { collectWrittenAssetIds, isFinished } from '@shared/decomposition/units'
import { DECOMPOSITION_MIN_CONTEXT_WINDOW } from '@shared/long-text-decomposition/output-budget'
import type { CoreCall, DecompositionCore } from './core/core'
import { createEngine } from './engine'
import { startPackage } from './package-runner'

export interface DecompositionSources {
  channels: HostChannels
  cloud: Pick<CloudClient, 'duskmereCloudFetch' | 'fetchDuskmereWritingModels'>
  log: Pick<AiLog, 'logAiStreamLifecycle'>
  emitAiRunEvent(event: AiRunEvent): void
  /** Cards were written into the project's library. */
  assetsWritten(projectId: string): Promise<void>
}

export type DecompositionService = ReturnType<typeof createDecompositionService>

export function createDecompositionService(
  { channels, cloud, log, emitAiRunEvent, assetsWritten }: DecompositionSources,
  workerData: { dbPath: string; workspaceDbPath: string },
) {
  const worker = createWorkerClient<DecompositionCore>(() => startWorker('decomposition/core-worker', { workerData }))
  let isClosed = false

  const core: CoreCall = async (method, ...args) => {
    if (isClosed) throw new Error('资产拆解后台已退出')
    return worker.call(method, ...args).catch((error) => {
      throw error instanceof WorkerExitError ? new Error('资产拆解后台已退出，任务状态已保留', { cause: error }) : error
    })
  }
  const gateway = createWritingGateway(cloud.duskmereCloudFetch, log.logAiStreamLifecycle)
  /** By job id, from when the author sets it going. */
  const payers = new Map<string, Payer>()

  const engine = createEngine(core, (job, unitIds) => {
    const payer = payers.get(job.id) ?? {}
    payers.set(job.id, payer)
    const ask: WritingGatewayFetch = (...request) => withOnePayer(() => gateway(...request), payer)
    return startPackage({ core, gateway: ask }, job, unitIds)
  })

  async function listModels(): Promise<DecompositionModel[]> {
    return (await cloud.fetchDuskmereWritingModels())
      .map(({ value, label, writing }) => ({
        modelId: value,
        displayName: label,
        contextWindow: writing?.contextWindow ?? 0,
        maxOutputTokens: writing?.maxTokens || undefined,
      }))
      .filter(({ contextWindow }) => contextWindow >= DECOMPOSITION_MIN_CONTEXT_WINDOW)
  }

  async function logCost(jobId: string): Promise<void> {
    const { projectId, projectTitle, models, usage, lastError, createdAt, updatedAt, faux } = await core('head', jobId)
    if (!usage || faux) return
    const meta = describeJobRun({
      ...{ id: `decomposition:${jobId}`, task: 'asset-decomposition', projectId, usage, error: lastError },
      ...{ title: projectTitle, model: models.reading.modelId, startedAt: createdAt, finishedAt: updatedAt },
    })
    emitAiRunEvent({ projectId, meta })
  }

  async function run(jobId: string) {
    const { projectId } = await core('head', jobId)
    // A step that breaks off has cost something, too, and may have written some cards.
    const step = await engine.runNextPackage(jobId).finally(async () => {
      await assetsWritten(projectId)
      await logCost(jobId).catch(() => {})
    })
    const job = await core('get', jobId)
    channels.broadcast('onDecompositionProgress', job)
    if (isFinished(job)) {
      channels.broadcast('onDecompositionAssetsChanged', { projectId: job.projectId, ids: collectWrittenAssetIds(job) })
    }
    return step
  }

  async function get(jobId: string): Promise<DecompositionJob> {
    const job = await core('get', jobId)
    return { ...job, lastError: engine.refusalOf(jobId) || job.lastError }
  }

  async function handle(request: unknown): Promise<DecompositionResults[keyof DecompositionResults]> {
    const parsed = DecompositionCommandSchema.safeParse(request)
    if (!parsed.success) throw new Error(`资产拆解请求无效：${describeIssues(parsed.error)}`)
    const command = parsed.data
    switch (command.operation) {
      case 'models':
        return listModels()
      case 'create':
        return core('create', command.input)
      case 'list':
        return core('list', command.projectId)
      case 'repair-assets':
        return core('repairAssets', command.projectId).finally(() => assetsWritten(command.projectId))
      case 'control':
        payers.delete(command.jobId)
        if (command.action === 'resume') await core('followModels', command.jobId, await listModels().catch(() => []))
        return engine.control(command.jobId, command)
      case 'save-registry':
        return core('saveRegistry', command.jobId, command.registry)
      case 'keep-text':
        return core('keepText', command.jobId, command.cardId, command.text)
      case 'cards':
        return core('cards', command.jobId, command.topic)
      case 'issues':
        return core('reviewIssues', command.jobId)
      case 'run':
        return run(command.jobId)
      case 'get':
        return get(command.jobId)
      case 'delete':
        await engine.halt(command.jobId)
        await core('deleteJob', command.jobId)
        return null
      default:
        return core(command.operation, command.jobId)
    }
  }

  return {
    handle,
    async haltProject(projectId: string): Promise<void> {
      const unfinished = (await core('list', projectId)).filter((job) => !isFinished(job))
      await Promise.all(unfinished.map(({ id }) => engine.halt(id)))
    },
    deleteProject: (projectId: string) => core('deleteProject', projectId),
    haltAll: engine.haltAll,
    close(): Promise<void> {
      isClosed = true
      engine.killAll()
      return worker.stop()
    },
  }
}
