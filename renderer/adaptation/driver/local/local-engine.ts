// The steps of runs that were made before there were background jobs: the page reads the text and asks the model.
import { isAiCanceled } from '@renderer/ai/client'
import { runSeries } from '@renderer/ai/series'
import { buildCharacterAssetPacket } from '@shared/adaptation/character-packet'
import { isRetainedPlotCard } from '@shared/adaptation/run'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import { compactChapterManifest } from '@shared/adaptation/source-packets'
import { errorMessage } from '@shared/values'
import { takeCharacters, withFailedCharacters } from '../../steps/characters'
import { withStageStates, withStoppedSteps } from '../../steps/stage-states'
import { type BackgroundStep, castFields } from '../background/job-request'
import { saveAdaptationDocuments } from '../knowledge-documents'
import type { AdaptationSession } from '../session'
import { makeCardAgain, passOverStages } from './card-steps'
import { openLocalRun, SOURCE_STALE } from './open-run'
import { extractTone, mapStageAgain, mapStages } from './stage-steps'
import { createLocalStep, type LocalStep } from './task-caller'

const CHARACTER_BIBLE = 'adaptation-character-bible'

function candidatesOf({ characters, leadSelection, plotCards }: AdaptationRun): string[] {
  if (characters.length > 0) return characters.map(({ name }) => name)
  const names = [leadSelection?.name ?? '', ...plotCards.flatMap((card) => card.participatingCharacterIds)]
  return [...new Set(names.filter((name) => name.trim()))]
}

async function describeCharacters({ session, call }: LocalStep, run: AdaptationRun): Promise<void> {
  session.progress.value = '正在根据已拆剧情卡汇总角色、关系和合并建议…'
  await session.changeAndSave((held) => withStageStates(held, { characters: 'running' }))
  const { leadSelection, stages, toneProfile, bookUnderstanding, sourceChapters } = run
  const cards = castFields(run.plotCards.filter(isRetainedPlotCard))
  try {
    const result = await call(CHARACTER_BIBLE, {
      ...{ leadSelection, stages, cards, toneProfile, bookUnderstanding },
      characterCandidates: candidatesOf(run),
      chapterManifest: compactChapterManifest(sourceChapters),
      sourceText: buildCharacterAssetPacket(run, session.sourceText.value),
      adaptationAssetSynthesis: true,
    })
    session.change((held) => takeCharacters(held, result))
  } catch (cause) {
    session.change((held) => withFailedCharacters(held, errorMessage(cause, '人物资产生成失败')))
    await session.persist().catch(() => {})
    throw cause
  }
  await session.persist()
  const taken = session.run.value
  if (!taken) return
  const { characters, relationships, selectedCardIds } = taken
  const payload = { task: CHARACTER_BIBLE, result: { characters, relationships }, selectedCardIds }
  await session.checkpoint('characters', { kind: 'synthesis', ...payload })
  saveAdaptationDocuments(taken)
}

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
