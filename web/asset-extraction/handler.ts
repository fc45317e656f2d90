import { AssetExtractionEngine } from '@shared/extraction/run/engine'
import type { AssetExtractionRun } from '@shared/extraction/run/types'
import type { AssetExtractionKey } from '@shared/extraction/view'
import { errorMessage } from '@shared/values'
import type { RunSnapshot, WorkerAnswer, WorkerCommand, WorkerRequest } from './commands'

const keyOf = ({ projectId, assetType }: AssetExtractionKey) => `${projectId}:${assetType}`

/** The engine over runs in memory. Whoever sends the commands keeps the snapshots: nothing is stored here. */
export function createExtractionWorkerHandler(): (request: WorkerRequest) => WorkerAnswer {
  const runs = new Map<string, AssetExtractionRun>()
  let snapshots: RunSnapshot[] = []
  let carriesChapters = false

  function write(run: AssetExtractionRun): void {
    runs.set(keyOf(run), run)
    const { chapters, ...rest } = run
    snapshots.push(structuredClone(carriesChapters ? run : rest))
    carriesChapters = false
  }

  const engine = new AssetExtractionEngine({
    read: (projectId, assetType) => runs.get(keyOf({ projectId, assetType })),
    write,
  })

  function execute(command: WorkerCommand): Omit<WorkerAnswer, 'snapshots'> {
    if (command.operation === 'start') return { view: engine.start(command.input) }
    const { projectId, assetType } = command
    const held = runs.get(keyOf(command))
    const view = () => engine.get(projectId, assetType) ?? null
    switch (command.operation) {
      case 'evict':
        runs.delete(keyOf(command))
        return {}
      case 'hydrate': {
        const { run } = command
        const chapters = run.chapters ?? (held?.id === run.id ? held.chapters : undefined)
        if (!chapters) throw new Error('提取进度缺少原始正文')
        runs.set(keyOf(command), { ...run, chapters })
        return {}
      }
      case 'get':
        return { view: view() }
      case 'recover':
        if (held?.status === 'running') {
          const description = '页面已刷新或跨端打开，可继续未完成的提取'
          write({ ...held, status: 'paused', activeStep: undefined, description, revision: held.revision + 1 })
        }
        return { view: view() }
      case 'next':
        return { step: engine.next(projectId, assetType) ?? null, view: view() }
      case 'resume':
        return { view: engine.resume(projectId, assetType, command.chapters ?? held?.chapters ?? []) }
      case 'pause':
        return { view: engine.pause(projectId, assetType) }
      case 'fail':
        return { view: engine.pause(projectId, assetType, command.message, command.stepId) }
      case 'acknowledge':
        return { view: engine.acknowledge(projectId, assetType, command.runId, command.revision) }
      case 'accept':
        return { view: engine.accept(projectId, assetType, command.stepId, command.payload) }
      default:
        return {}
    }
  }

  return ({ command, includeChapters = false }) => {
    snapshots = []
    carriesChapters = includeChapters
    try {
      // The engine goes on changing what it has answered.
      return { snapshots, ...structuredClone(execute(command)) }
    } catch (error) {
      return { snapshots, error: errorMessage(error, String(error)) }
    }
  }
}
