import { longTextCommand, startLongTextJob } from '@renderer/long-text-decomposition/client'
import { accessOf } from '@renderer/long-text-decomposition/jobs'
import { persistResults } from '@renderer/store/persist-results'
import { numberChaptersForRun } from '@shared/adaptation/chapter-index'
import { createAdaptationRun } from '@shared/adaptation/run'
import type { AdaptationLeadSelection, AdaptationRun } from '@shared/adaptation/run-types'
import { nowIso, uniqueId } from '@shared/values'
import { withStageStates } from '../steps/stage-states'
import { jobTitle } from './background/job-request'
import { createProjectFor } from './fusion-entry'
import type { AdaptationSession } from './session'

const EPISODE_COUNT = 80

const leadOfName = (name: string): AdaptationLeadSelection => ({
  candidateId: 'user-input-lead',
  name,
  role: 'custom',
  userNote: '',
  confirmedAt: nowIso(),
})

/** Starts the job of the stages, and answers the run that it works for. */
async function beginRun(session: AdaptationSession, projectId: string, leadName: string): Promise<AdaptationRun> {
  const { store, referenceWorkId, referenceWork } = session
  const leadSelection = leadOfName(leadName)
  const job = await startLongTextJob(
    {
      projectId,
      referenceWorkId,
      title: jobTitle('stages', referenceWork.value?.title || '参考作品'),
      goals: ['adaptation'],
      configuration: {
        ...{ sourceKind: 'reference', referenceWorkId, adaptationTask: 'stages' },
        ...{ targetEpisodeCount: EPISODE_COUNT, leadSelection },
      },
    },
    { ...store.appSettings },
  )
  const { legacySource, hash, offsetBasis } = await longTextCommand({ operation: 'source', ...accessOf(job) })
  if (!legacySource) throw new Error('后台未提供兼容的原文坐标，已保留任务，请更新客户端后恢复。')
  const run: AdaptationRun = {
    ...createAdaptationRun({
      id: uniqueId('adaptation'),
      referenceWorkId,
      sourceTitle: referenceWork.value?.title || '未命名作品',
      sourceContentHash: legacySource.hash,
      sourceChapters: numberChaptersForRun(legacySource.chapters),
      targetEpisodeCount: EPISODE_COUNT,
    }),
    engine: 'long-text-v1',
    longTextSourceHash: hash,
    longTextOffsetBasis: offsetBasis,
    longTextProjectId: projectId,
    longTextJobId: job.id,
    longTextTask: 'stages',
    leadSelection,
    status: 'running',
    activeStage: 'stages',
  }
  return withStageStates(run, { lead: 'confirmed', stages: 'running' })
}

/** The fusion studio fills it later. The author stays here. */
function makeFirstProject({ store, referenceWorkId, referenceWork }: AdaptationSession): void {
  const sourceTitle = referenceWork.value?.title || '参考作品'
  createProjectFor(store, { sourceTitle, referenceWorkId, targetEpisodeCount: EPISODE_COUNT })
  store.showView('deconstruction-adaptation')
}

/** The open run gives way only when the new one exists. */
export async function startRun(session: AdaptationSession, leadName: string): Promise<void> {
  const { store, run, error, isWorking, sourceStale } = session
  const name = leadName.trim()
  if (name && store.projects.length === 0) makeFirstProject(session)
  const projectId = store.selectedProjectId
  error.value = ''
  if (!name) error.value = '请先输入主角名字。'
  else if (!projectId) error.value = '请先选择所属项目，再开始改编拆书。'
  if (error.value) return
  isWorking.value = true
  try {
    await session.finish(async () => {
      // The host starts no job for a project that it has not been given yet.
      if (store.hasUnsavedWork) await persistResults('作品保存失败，改编拆书没有开始')
      const begun = await beginRun(session, projectId, name)
      run.value = begun
      sourceStale.value = false
      await session.persist()
      const { longTextJobId, longTextOffsetBasis: offsetBasis, sourceChapters, targetEpisodeCount } = begun
      await session.checkpoint('index', { sourceChapters, targetEpisodeCount, longTextJobId, offsetBasis })
      await session.checkpoint('lead', { mode: 'user-input', leadName: name, longTextJobId })
    })
  } catch (cause) {
    session.report(cause, '改编拆书启动失败')
  } finally {
    isWorking.value = false
  }
}
