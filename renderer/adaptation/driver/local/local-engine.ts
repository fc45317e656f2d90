// The steps of runs that were made before there were background jobs: the page reads the text and asks the model.
import { isAiCanceled } from '@renderer/ai/client'
import { runSeries } from '@renderer/ai/series'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import { withStoppedSteps } from '../../steps/stage-states'
import type { BackgroundStep } from '../background/job-request'
import type { AdaptationSession } from '../session'
import { makeCardAgain, passOverStages } from './card-steps'
import { describeCharacters } from './character-step'
import { openLocalRun, SOURCE_STALE } from './open-run'
import { extractTone, mapStageAgain, mapStages } from './stage-steps'
import { createLocalStep, type LocalStep } from './task-caller'

export { openLocalRun }

const STEPS = {
  stages: { label: '阶段弧光', failure: '阶段重新分析失败' },
  cards: { label: '剧情卡', failure: '剧情卡重新生成失败' },
  characters: { label: '人物与关系', failure: '人物资产生成失败' },
  tone: { label: '全书基调', failure: '全书基调提取失败' },
} as const

function perform(
  step: LocalStep,
  run: AdaptationRun,
  { task, targetId, onlyGaps = false }: BackgroundStep,
): Promise<void> {
  if (task === 'tone') return extractTone(step, run)
  if (task === 'characters') return describeCharacters(step, run)
  if (task === 'cards') return targetId ? makeCardAgain(step, run, targetId) : passOverStages(step, run, onlyGaps)
  return targetId ? mapStageAgain(step, run, targetId) : mapStages(step, run)
}

export async function runLocalStep(session: AdaptationSession, wanted: BackgroundStep): Promise<void> {
  const { run, isWorking, progress, error, referenceWorkId, referenceWork } = session
  const held = run.value
  if (!held || isWorking.value) return
  if (session.sourceStale.value) {
    error.value = SOURCE_STALE
    return
  }
  isWorking.value = true
  error.value = ''
  const { label, failure } = STEPS[wanted.task]
  const isPass = wanted.task === 'cards' && !wanted.targetId
  let stopReason = '已停止，可重新运行这一步。'
  let progressBefore = ''
  const task = {
    ...{ key: `adaptation:${referenceWorkId}`, kind: 'adaptation', label: `${label} · ${held.sourceTitle}` },
    description: referenceWork.value?.title,
    tell(notice?: string) {
      if (notice) progressBefore = progress.value
      progress.value = notice ?? progressBefore
    },
  }
  try {
    await runSeries(task, (series) => perform(createLocalStep(session, series), held, wanted))
  } catch (cause) {
    if (!isAiCanceled(cause)) {
      session.report(cause, isPass ? '剧情卡生成失败' : failure)
      stopReason = isPass ? `${error.value}；已经返回的阶段结果仍保留，可直接查看或稍后只补拆。` : error.value
      if (isPass) session.change((last) => ({ ...last, error: stopReason }))
    }
  } finally {
    // What was stopped, or never began, must not look busy.
    const last = run.value && withStoppedSteps(run.value, stopReason)
    if (last) await session.replace(last).catch(session.report)
    isWorking.value = false
    progress.value = ''
  }
}
