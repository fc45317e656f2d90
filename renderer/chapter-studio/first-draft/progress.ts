import { formatChapterWordTargetLabel } from '@shared/outline/word-targets'
import { clamp } from '@shared/values'
import { stageOf, subjectOf } from './stages'
import type { DraftBatch, DraftRun } from './state'

interface DraftProgress {
  percent: number
  text: string
}

/** Before and after a stage's first output. */
const STAGE_PERCENTS = { memo: [10, 14], audit: [90, 92], repair: [96, 98] } as const

function draftStageProgress({ previewContent, reasoningContent, targetWordCount, isShortDrama }: DraftRun) {
  const words = previewContent.length
  if (words === 0) {
    return reasoningContent
      ? { percent: 15, text: `模型正在构思${subjectOf(isShortDrama)}（思考中）...` }
      : { percent: 12, text: stageOf('draft', isShortDrama).progressText }
  }
  const written = Math.round((words / Math.max(1, targetWordCount)) * 100)
  const target = formatChapterWordTargetLabel(targetWordCount)
  const text = `${isShortDrama ? '本集' : '本章'}已生成 ${words} 字 / 目标 ${target}（${written}%）`
  return { percent: clamp(written, 18, 95), text }
}

function runProgress(run: DraftRun): DraftProgress {
  const { stage, outcome, isShortDrama } = run
  const running =
    stage === 'draft'
      ? draftStageProgress(run)
      : { percent: STAGE_PERCENTS[stage][run.previewContent ? 1 : 0], text: stageOf(stage, isShortDrama).progressText }
  if (outcome === 'running') return running
  return {
    percent: outcome === 'done' ? 100 : running.percent,
    text: run.executionLabel || `已停止或完成本次 AI ${isShortDrama ? '单集剧本' : '初稿'}生成。`,
  }
}

function batchProgress(batch: DraftBatch, run: DraftRun | null): DraftProgress {
  const { total, completed, currentIndex, notice } = batch
  if (batch.outcome === 'done') return { percent: 100, text: notice }
  const episode = run?.outcome === 'running' ? runProgress(run) : { percent: 0, text: '准备生成下一集...' }
  return {
    percent: clamp(Math.round((completed * 100 + episode.percent) / total), 1, 99),
    text: notice || `批量 ${currentIndex}/${total}｜${batch.currentTitle || '当前分集'}｜${episode.text}`,
  }
}

export function describeProgress(run: DraftRun | null, batch: DraftBatch | null): DraftProgress {
  if (batch) return batchProgress(batch, run)
  return run ? runProgress(run) : { percent: 0, text: '' }
}
