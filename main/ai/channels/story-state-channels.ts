import type { HostChannels } from '@main/channels/types'
import type { KnowledgePort } from '@main/ports/knowledge'
import type { AiSettingsInput } from '@shared/ai/types'
import { getErrorMessage } from '@shared/logging/error-message'
import { BACKFILL_RUNNING, type StateBackfillProgress, stateBackfillTaskId } from '@shared/story-state/types'
import { asRecord, trimmedText } from '@shared/values'
import { createStateReading } from '../runner/state-reading'
import type { TaskRunnerOptions } from '../runner/task-runner'
import { answer, requireSettings } from './answer'

interface StoryStateChannelOptions extends Pick<TaskRunnerOptions, 'model' | 'work' | 'relay' | 'withBillingProject'> {
  channels: HostChannels
  knowledge: Pick<KnowledgePort, 'readStoryState' | 'withdrawChapterState' | 'backfillProjectStateFromChapters'>
}

function requireProjectId(value: unknown): string {
  const projectId = trimmedText(value)
  if (!projectId) throw new Error('缺少 projectId。')
  return projectId
}

export function registerStoryStateChannels(options: StoryStateChannelOptions): void {
  const { channels, model, knowledge, work, relay, withBillingProject } = options

  /** The state is extracted on the line that writes the chapters. */
  async function prepareSettings(settings: AiSettingsInput) {
    const request = { task: 'chapter-first-draft' as const, settings, context: {} }
    await model.prepareAiTaskModelRuntime(request)
    const prepared = model.normalizeSettings(request.settings)
    model.validateSettings(prepared)
    return prepared
  }

  /** By project. A page that was loaded again shows it, and can stop it; a second one would pay twice. */
  const backfills = new Map<string, StateBackfillProgress>()

  function tell(progress: StateBackfillProgress): void {
    backfills.set(progress.projectId, progress)
    channels.broadcast('onBackfillStateProgress', progress)
  }

  function end(projectId: string): void {
    const last = backfills.get(projectId)
    if (last && last.phase !== 'done') tell({ ...last, phase: 'done' })
    backfills.delete(projectId)
  }

  async function backfill(projectId: string, given: AiSettingsInput, isAnew: boolean, signal: AbortSignal) {
    const settings = await prepareSettings(given)
    const reading = createStateReading(relay, { projectId, settings })
    try {
      const run = { onProgress: tell, onUsage: reading.onUsage, signal, isAnew }
      const result = await knowledge.backfillProjectStateFromChapters(settings, projectId, run)
      reading.end({ status: 'success' })
      return result
    } catch (error) {
      reading.end({ status: 'error', error: getErrorMessage(signal.aborted ? signal.reason : error) })
      throw error
    }
  }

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

  channels.handle('backfillProjectState', (payload) =>
    answer('backfillProjectState', () => {
      const projectId = requireProjectId(payload?.projectId)
      const settings = requireSettings(payload.settings)
      if (backfills.has(projectId)) throw new Error(BACKFILL_RUNNING)
      backfills.set(projectId, {
        projectId,
        current: 0,
        total: 0,
        chapterId: '',
        chapterTitle: '',
        phase: 'extracting',
      })
      const run = (signal: AbortSignal) => backfill(projectId, settings, payload.isAnew === true, signal)
      return withBillingProject(projectId, () => work.run(run, stateBackfillTaskId(projectId))).finally(() =>
        end(projectId),
      )
    }),
  )
}
