/*
 * Runs the extraction engine over an in-memory map and turns each state that the engine writes
 * into a request body ready to send. A request passes through execute, which calls the engine; the
 * engine reads and writes runs through the two callbacks it was given. States written on the way
 * gather in a list that goes back with the answer, even after an error. That list and the chapters
 * flag are set anew for each request, so requests must be handled one at a time.
 */
import { AssetExtractionEngine } from '@shared/extraction/run/engine'
import type { AssetExtractionRun } from '@shared/extraction/run/types'
import type { AssetExtractionKey } from '@shared/extraction/view'
import { errorMessage } from '@shared/values'
import { restoredRun, SOURCE_MISSING, storedRun } from './checkpoint-state'
import type { SavedRun, WorkerAnswer, WorkerRequest } from './commands'

const keyOf = ({ projectId, assetType }: AssetExtractionKey) => `${projectId}:${assetType}`

/** The engine over runs in memory. Whoever sends the commands stores the saved states: nothing is kept here. */
export function createExtractionWorkerHandler(): (request: WorkerRequest) => WorkerAnswer {
  const runs = new Map<string, AssetExtractionRun>()
  let saved: SavedRun[] = []
  let carriesChapters = false

  function write(run: AssetExtractionRun): void {
    // The map moves on before anyone has stored the state. A sender that fails to store it has to
    // evict or hydrate the run, or the two drift apart.
    runs.set(keyOf(run), run)
    const { id, revision, projectId, assetType } = run
    // A new run takes the place of any other; later states only that of the one before them.
    const terms = revision === 1 ? { allowNewRun: true } : { expectedRevision: revision - 1 }
    // Chapters go along with the first state of a request that brought them, and the flag is
    // cleared below, so later states stay small.
    const stored = storedRun(run, carriesChapters)
    const fields = { action: 'saveAssetExtractionRun', projectId, assetType, ...terms, run: stored }
    saved.push({ id, revision, projectId, assetType, request: new Blob([JSON.stringify(fields)]) })
    carriesChapters = false
  }

  const engine = new AssetExtractionEngine({
    read: (projectId, assetType) => runs.get(keyOf({ projectId, assetType })),
    write,
  })

  function execute({ command, chapters }: WorkerRequest): Omit<WorkerAnswer, 'saved'> {
    // A start has its key inside the input, so it is dealt with before the key is read from the
    // command.
    if (command.operation === 'start') return { view: engine.start({ ...command.input, chapters: chapters ?? [] }) }
    const { projectId, assetType } = command
    const held = runs.get(keyOf(command))
    // A function, since the view has to be read after the command has changed the run.
    const view = () => engine.get(projectId, assetType) ?? null
    switch (command.operation) {
      case 'evict':
        runs.delete(keyOf(command))
        return {}
      case 'hydrate': {
        const { run } = command
        // A state read without chapters can borrow those of the held run, but only under the same
        // id: another run may rest on other texts.
        const source = run.chapters ?? (held?.id === run.id ? held.chapters : undefined)
        if (!source) throw new Error(SOURCE_MISSING)
        runs.set(keyOf(command), restoredRun(run, source))
        return {}
      }
      case 'get':
        return { view: view() }
      case 'recover':
        if (held?.status === 'running') {
          const description = '页面已刷新或跨端打开，可继续未完成的提取'
          // The revision must rise by one: a held 4 is saved as 5 and expects 4 in the backend.
          write({ ...held, status: 'paused', activeStep: undefined, description, revision: held.revision + 1 })
        }
        return { view: view() }
      case 'next':
        // The step is taken first, so the view already shows the state that this leads to.
        return { step: engine.next(projectId, assetType) ?? null, view: view() }
      case 'resume':
        return {
          view: engine.resume(projectId, assetType, chapters ?? held?.chapters ?? [], command.skips, command.renamed),
        }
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

  return (request) => {
    saved = []
    carriesChapters = request.chapters !== undefined
    try {
      // The engine goes on changing what it has answered.
      return { saved, ...structuredClone(execute(request)) }
    } catch (error) {
      return { saved, error: errorMessage(error, String(error)) }
    }
  }
}
