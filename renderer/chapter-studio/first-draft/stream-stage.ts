import { type AiStreamOutcome, type AiStreamProgress, streamAi } from '@renderer/ai/client'
import type { AiContextOf } from '@shared/ai/tasks/table'
import { asText } from '@shared/values'
import { type DraftStage, type StageResult, type StageTasks, stageOf, subjectOf } from './stages'
import type { DraftRun } from './state'

const PATIENCE_MS = 10_000

function statusOf(event: AiStreamProgress, run: DraftRun): string | undefined {
  switch (event.type) {
    case 'agent_status':
      return event.message || '正在分析写作技巧...'
    case 'tool_use_start':
      if (event.toolName === 'skill_load') return `加载写作技巧：${asText(event.args.skill_id)}...`
      return event.toolName === 'skill_read_reference' ? `读取参考资料：${asText(event.args.file)}...` : undefined
    case 'tool_result':
      return '技巧就绪，准备写作...'
    case 'reasoning':
      return `正在构思${subjectOf(run.isShortDrama)}（思考中）...`
    default:
      return undefined
  }
}

function openingStatus({ stage, isShortDrama, targetWordCount }: DraftRun): string {
  if (stage !== 'draft') return stageOf(stage, isShortDrama).progressText
  return `正在生成${isShortDrama ? '本集剧本' : '本章初稿'}（目标约 ${targetWordCount} 字）…`
}

/** Moves the run on to `stage` and follows that stage's stream to its end. */
export async function streamStage<Stage extends DraftStage>(
  run: DraftRun,
  stage: Stage,
  context: AiContextOf<StageTasks[DraftStage]>,
  signal: AbortSignal,
): Promise<AiStreamOutcome<StageResult<Stage>>> {
  const { task, failureText } = stageOf(stage, run.isShortDrama)
  if (!run.stages.includes(stage)) run.stages = [...run.stages, stage]
  run.stage = stage
  run.reasoningContent = ''
  run.previewContent = ''
  run.executionLabel = openingStatus(run)

  function onProgress(event: AiStreamProgress): void {
    if (event.type === 'reasoning') run.reasoningContent += event.delta
    if (event.type === 'chunk' && stage !== 'audit') run.previewContent += event.delta
    run.executionLabel = statusOf(event, run) ?? run.executionLabel
  }

  const patience = setTimeout(() => {
    if (stage !== 'draft' || run.previewContent) return
    run.executionLabel = `AI 正在创作${subjectOf(run.isShortDrama)}，请耐心等待（目标约 ${run.targetWordCount} 字）…`
  }, PATIENCE_MS)
  try {
    return await streamAi<StageTasks[Stage]>({ task, context, failureText }, { signal, onProgress })
  } finally {
    clearTimeout(patience)
  }
}
