import type { HostChannels } from '@main/channels/types'
import type { SqliteDatabase } from '@main/support/sqlite'
import { createWorkerClient, startWorker, type WorkerClient, WorkerExitError } from '@main/support/workers'
import type { WorkspaceStore } from '@main/workspace/store'
import type { AiSettingsInput } from '@shared/ai/types'
import { assetExtractionTypes } from '@shared/extraction/types'
import type { AssetExtractionCommand, AssetExtractionKey } from '@shared/extraction/view'
import { asRecord, asText, isOneOf } from '@shared/values'
import { registerCoReadingChannels } from './co-reading'
import { createStepGenerator, type GeneratorPorts } from './generate'
import { createAssetExtractionService } from './service'
import type { AssetExtractionStore } from './store'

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
