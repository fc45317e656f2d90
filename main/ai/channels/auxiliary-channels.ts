import type { HostChannels } from '@main/channels/types'
import type { KnowledgePort } from '@main/ports/knowledge'
import type { ModelPort } from '@main/ports/model'
import type { AiSettingsInput } from '@shared/ai/types'
import { BACKFILL_RUNNING, stateBackfillTaskId } from '@shared/story-state/types'
import { asRecord, asText, trimmedText } from '@shared/values'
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

  channels.handle('readStoryState', (projectId) =>
    answer('readStoryState', () => knowledge.readStoryState(requireProjectId(projectId))),
  )

  channels.handle('withdrawChapterState', async (payload) => {
    const { projectId, chapterId } = asRecord(payload)
    await knowledge.withdrawChapterState(requireProjectId(projectId), trimmedText(chapterId))
    return { success: true }
  })

  channels.handle('saveScreenplayArtifact', (request) =>
    answer('saveScreenplayArtifact', () => saveScreenplayArtifact(options, request)),
  )

  // A reloaded page no longer knows of its back-fill, and a second one would pay twice.
  const backfilling = new Set<string>()

  channels.handle('backfillProjectState', (payload, { windowId }) =>
    answer('backfillProjectState', () => {
      const projectId = requireProjectId(payload?.projectId)
      const settings = requireSettings(payload.settings)
      const backfill = async (signal: AbortSignal) =>
        knowledge.backfillProjectStateFromChapters(
          await prepareSettings(settings),
          projectId,
          (progress) => channels.send(windowId, 'onBackfillStateProgress', progress),
          signal,
          asText(payload.fromChapterId),
        )
      if (backfilling.has(projectId)) throw new Error(BACKFILL_RUNNING)
      backfilling.add(projectId)
      return withBillingProject(projectId, () => work.run(backfill, stateBackfillTaskId(projectId))).finally(() =>
        backfilling.delete(projectId),
      )
    }),
  )
}
