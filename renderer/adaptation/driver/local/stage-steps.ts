import type { AdaptationRun } from '@shared/adaptation/run-types'
import { buildChapterRangeText, compactChapterManifest } from '@shared/adaptation/source-packets'
import { normalizeToneProfile } from '@shared/adaptation/tone'
import { errorMessage } from '@shared/values'
import { withStageStates } from '../../steps/stage-states'
import { takeStage, takeStages, takeTone } from '../../steps/stages'
import type { LocalStep } from './task-caller'
import { askWholeBook } from './whole-book'

const STAGE_MAP = 'adaptation-stage-map'
const TONE_PROFILE = 'adaptation-tone-profile'

const leadContext = ({ leadSelection, sourceChapters }: AdaptationRun) => ({
  leadSelection,
  chapterManifest: compactChapterManifest(sourceChapters),
})

async function askTone(step: LocalStep, run: AdaptationRun): Promise<void> {
  const { session } = step
  const context = { ...leadContext(run), stages: run.stages }
  const result = await askWholeBook(step, TONE_PROFILE, context, { key: 'profile', label: 'tone profile' })
  session.change((held) => takeTone(held, result))
  await session.persist()
  const profile = session.run.value?.toneProfile
  await session.checkpoint('stages', { kind: 'tone-profile', task: TONE_PROFILE, result: { profile } })
}

export async function mapStages(step: LocalStep, run: AdaptationRun): Promise<void> {
  const { session } = step
  session.progress.value = '正在分析主角阶段弧光…'
  const { targetEpisodeCount, leadSelection } = run
  const context = { ...leadContext(run), targetEpisodeCount }
  try {
    const result = await askWholeBook(step, STAGE_MAP, context, { key: 'stages', label: 'stage candidates' })
    session.change((held) => takeStages(held, result))
    await session.persist()
    const { stages = [], toneProfile: profile, bookUnderstanding } = session.run.value ?? {}
    await session.checkpoint('stages', { kind: 'synthesis', task: STAGE_MAP, result: { stages }, leadSelection })
    if (normalizeToneProfile(result.toneProfile)) {
      const payload = { kind: 'tone-profile', task: STAGE_MAP, result: { profile, bookUnderstanding } }
      return await session.checkpoint('stages', payload)
    }
  } catch (cause) {
    const reason = errorMessage(cause, '阶段弧光分析失败')
    session.change((held) => withStageStates({ ...held, error: reason }, { stages: 'failed' }, reason))
    await session.persist().catch(() => {})
    throw cause
  }
  session.progress.value = '阶段结果已完成，正在补提取全书基调…'
  await askTone(step, session.run.value ?? run).catch((cause) => {
    const error = `阶段已完成，但全书基调提取失败：${errorMessage(cause, '未知错误')}；可在完成页重试。`
    return session.changeAndSave((held) => ({ ...held, error }))
  })
}

export async function mapStageAgain({ session, call }: LocalStep, run: AdaptationRun, stageId: string): Promise<void> {
  const stage = run.stages.find(({ id }) => id === stageId)
  if (!stage || !run.leadSelection) return
  session.progress.value = `正在重新分析阶段“${stage.title}”…`
  const { sourceChapterStart: first, sourceChapterEnd: last } = stage
  const result = await call(STAGE_MAP, {
    targetEpisodeCount: run.targetEpisodeCount,
    leadSelection: run.leadSelection,
    chapterManifest: compactChapterManifest(
      run.sourceChapters.filter(({ number }) => number >= first && number <= last),
    ),
    focusStage: stage,
    stages: run.stages,
    sourceText: buildChapterRangeText(session.sourceText.value, run.sourceChapters, first, last),
  })
  session.change((held) => takeStage(held, stageId, result, { ...stage }))
  await session.persist()
}

export async function extractTone(step: LocalStep, run: AdaptationRun): Promise<void> {
  if (!run.leadSelection || run.stages.length === 0) return
  const { session } = step
  session.progress.value = '正在重新提取全书基调…'
  try {
    await askTone(step, run)
    session.messages.success('全书基调已提取，可在完成页确认或修改。')
  } catch (cause) {
    await session.changeAndSave((held) => ({ ...held, error: errorMessage(cause, '全书基调提取失败') }))
  }
}
