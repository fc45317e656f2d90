import type { HostChannels } from '@main/channels/types'
import type { KnowledgePort } from '@main/ports/knowledge'
import type { ModelPort } from '@main/ports/model'
import type { AiSettingsInput } from '@shared/ai/types'
import { BACKFILL_RUNNING, type StateBackfillProgress, stateBackfillTaskId } from '@shared/story-state/types'
import { asRecord, trimmedText } from '@shared/values'
import type { RunningWork } from '../runner/running-work'
import type { TaskRunnerOptions } from '../runner/task-runner'
import { answer, requireSettings } from './answer'
import { type ScreenplayArtifactStore, saveScreenplayArtifact } from './screenplay-artifacts'

export interface AuxiliaryChannelOptions
  extends Pick<TaskRunnerOptions, 'withBillingProject'>,
    ScreenplayArtifactStore {
  channels: HostChannels
  model: ModelPort
  knowledge: Pick<KnowledgePort, 'readStoryState' | 'withdrawChapterState' | 'backfillProjectStateFromChapters'>
  work: Pick<RunningWork, 'run'>
}

function requireProjectId(value: unknown): string {
  const projectId = trimmedText(value)
  if (!projectId) throw new Error('缺少 projectId。')
  return projectId
}

export function registerAuxiliaryChannels(options: AuxiliaryChannelOptions): void {
  const { channels, model, knowledge, work, withBillingProject } = options

  /** The state is extracted on the line that writes the chapters. */
  async function prepareSettings(settings: AiSettingsInput) {
    const request = { task: 'chapter-first-draft' as const, settings, context: {} }
    await model.prepareAiTaskModelRuntime(request)
    const prepared = model.normalizeSettings(request.settings)
    model.validateSettings(prepared)
    return prepared
  }

  channels.handle('testAiConnection', (settings) =>
    answer('testAiConnection', () => model.testAiConnection(requireSettings(settings))),
  )

  channels.handle('fetchModels', () => answer('fetchModels', () => model.fetchModels()))

  channels.handle('fetchImageModels', (settings) =>
    answer('fetchImageModels', () => model.fetchImageModels(requireSettings(settings))),
  )

  /** By project. A page that was loaded again shows it, and can stop it; a second one would pay twice. */
  const backfills = new Map<string, StateBackfillProgress>()

  channels.handle('readStoryState', (payload) =>
    answer('readStoryState', async () => {
      const projectId = requireProjectId(payload)
      const state = await knowledge.readStoryState(projectId)
      return { ...state, backfill: backfills.get(projectId) }
    }),
  )

  channels.handle('withdrawChapterState', async (payload) => {
    const { projectId, chapterId } = asRecord(payload)
    await knowledge.withdrawChapterState(requireProjectId(projectId), trimmedText(chapterId))
    return { success: true }
  })

  channels.handle('saveScreenplayArtifact', (request) =>
    answer('saveScreenplayArtifact', () => saveScreenplayArtifact(options, request)),
  )

  channels.handle('backfillProjectState', (payload) =>
    answer('backfillProjectState', () => {
      const projectId = requireProjectId(payload?.projectId)
      const settings = requireSettings(payload.settings)
      if (backfills.has(projectId)) throw new Error(BACKFILL_RUNNING)
      function tell(progress: StateBackfillProgress): void {
        backfills.set(projectId, progress)
        channels.broadcast('onBackfillStateProgress', progress)
      }
      function end(): void {
        const last = backfills.get(projectId)
        if (last && last.phase !== 'done') tell({ ...last, phase: 'done' })
        backfills.delete(projectId)
      }
      backfills.set(projectId, {
        projectId,
        current: 0,
        total: 0,
        chapterId: '',
        chapterTitle: '',
        phase: 'extracting',
      })
      const backfill = async (signal: AbortSignal) =>
        knowledge.backfillProjectStateFromChapters(
          await prepareSettings(settings),
          projectId,
          tell,
          signal,
          payload.isAnew === true,
        )
      return withBillingProject(projectId, () => work.run(backfill, stateBackfillTaskId(projectId))).finally(end)
    }),
  )
}
