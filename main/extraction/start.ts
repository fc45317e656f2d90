import { AiTaskError } from '@main/ai/runner/task-run'
import type { AiService } from '@main/ai/service'
import type { HostChannels } from '@main/channels/types'
import type { KnowledgePort } from '@main/ports/knowledge'
import type { SqliteDatabase } from '@main/support/sqlite'
import { createWorkerClient, startWorker, type WorkerClient, WorkerExitError } from '@main/support/workers'
import type { WorkspaceStore } from '@main/workspace/store'
import type { AiSettingsInput, AiTaskPayload } from '@shared/ai/types'
import { withTimeLimit } from '@shared/async/waits'
import { assetExtractionTypes } from '@shared/extraction/types'
import type { AssetExtractionCommand, AssetExtractionKey } from '@shared/extraction/view'
import { AI_TIMEOUT_SECONDS_RANGE, DEFAULT_AI_TIMEOUT_SECONDS } from '@shared/settings/normalize'
import { asRecord, asText, clampedNumber, isOneOf, isRecord } from '@shared/values'
import { registerCoReadingChannels } from './co-reading'
import { createAssetExtractionService, type Generate } from './service'
import type { AssetExtractionStore } from './store'

interface GeneratorPorts {
  ai: Pick<AiService, 'runAiTask' | 'recordRun'>
  knowledge: Pick<KnowledgePort, 'retrieveKnowledgeContext'>
}

/** One attempt at a step, under its deadline. Whatever it cost goes into the project's call log. */
function createStepGenerator({ ai, knowledge }: GeneratorPorts, settings?: AiSettingsInput): Generate {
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

interface ExtractionOptions extends GeneratorPorts {
  channels: HostChannels
  workspace: Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'steps' | 'readProject' | 'rewriteProject'>
}

function readKey(command: AssetExtractionCommand): AssetExtractionKey {
  const fields = asRecord(command)
  if (!isOneOf(fields.operation, ['start', 'get', 'resume', 'pause', 'acknowledge'])) throw new Error('提取操作无效')
  const { projectId, assetType } = fields.operation === 'start' ? asRecord(fields.input) : fields
  if (!asText(projectId) || !isOneOf(assetType, assetExtractionTypes)) throw new Error('提取项目或类型无效')
  return { projectId: asText(projectId), assetType }
}

function hasRun(db: SqliteDatabase, { projectId, assetType }: AssetExtractionKey): boolean {
  const anyRun = db.prepare('SELECT 1 FROM asset_extraction_runs WHERE project_id = ? AND asset_type = ?')
  return anyRun.get(projectId, assetType) !== undefined
}

export function startExtraction(options: ExtractionOptions) {
  const { channels, workspace } = options
  const beingDeleted = new Set<string>()
  let worker: WorkerClient<AssetExtractionStore> | undefined

  /** After the disk was away, the workspace lets go of what was open on it before anybody opens the file anew. */
  async function connect(): Promise<WorkerClient<AssetExtractionStore>> {
    const { name: dbPath } = await workspace.ensureWorkspaceDb()
    return (worker ??= createWorkerClient<AssetExtractionStore>(() =>
      startWorker('extraction/asset-extraction-worker', { workerData: { dbPath } }),
    ))
  }

  const service = createAssetExtractionService({
    emit: (view) => channels.broadcast('onAssetExtractionProgress', view),
    call: (name, ...args) =>
      connect()
        .then(({ call }) => call(name, ...args))
        .catch((error) => {
          throw error instanceof WorkerExitError ? new Error('提取存储 Worker 已停止，任务已暂停，请重试') : error
        }),
  })

  async function run(command: AssetExtractionCommand, settings?: AiSettingsInput) {
    const key = readKey(command)
    const db = await workspace.ensureWorkspaceDb()
    // Every asset panel asks when it opens, and most have no run: that is not worth a thread.
    if (command.operation === 'get' && !hasRun(db, key)) return null
    if (beingDeleted.has(key.projectId) && isOneOf(command.operation, ['start', 'resume'])) {
      throw new Error('项目正在删除，无法提取')
    }
    return (await service.command(key, command, createStepGenerator(options, settings))) ?? null
  }

  channels.handle('assetExtraction', async (request) => ({
    success: true,
    result: await run(request?.command, request?.settings),
  }))
  registerCoReadingChannels({ channels, workspace, run })

  workspace.steps.add('extraction', {
    lockForDeletion(projectId, deletion) {
      beingDeleted.add(projectId)
      return deletion().finally(() => beingDeleted.delete(projectId))
    },
    closeForDeletion: ({ projectId }) => service.stop('项目正在删除', projectId),
    afterDeletion: ({ projectId }) => worker?.call('forget', projectId),
  })

  return { finish: () => service.stop('应用正在退出'), stop: () => worker?.stop() }
}
