import type { AiResultOf } from '@shared/ai/tasks/table'

export interface StageTasks {
  memo: 'chapter-memo'
  draft: 'chapter-first-draft' | 'short-drama-episode-draft'
  audit: 'chapter-audit' | 'short-drama-audit'
  repair: 'chapter-repair' | 'short-drama-repair'
}

export type DraftStage = keyof StageTasks
export type StageResult<Stage extends DraftStage> = AiResultOf<StageTasks[Stage]>

interface StageDefinition<Stage extends DraftStage> {
  task: StageTasks[Stage]
  name: string
  previewTitle: string
  progressText: string
  /** When the host gives no reason. */
  failureText: string
}

type Stages = { [Stage in DraftStage]: StageDefinition<Stage> }

export const CUT_OFF_NOTICE = '模型输出达到上限，已保留已生成正文，请检查结尾是否完整'
/** To go on from there would end the same way. */
export const FILTERED_NOTICE =
  '模型服务的内容审核中断了回答，已保留已生成正文，请修改相关情节或换用别的模型，再写完结尾'
export const RETOLD_NOTICE = '剧情在生成期间改过，这一稿是按原来的剧情写的，请看看是否还相符'
const DRAFT_PREPARING = '正在整理大纲、文风和角色关系上下文...'

const CHAPTER_STAGES: Stages = {
  memo: {
    task: 'chapter-memo',
    name: '写作备忘',
    previewTitle: '写作备忘实时输出',
    progressText: '正在生成本章写作备忘...',
    failureText: 'AI 写作备忘生成失败',
  },
  draft: {
    task: 'chapter-first-draft',
    name: '章节初稿',
    previewTitle: '章节初稿实时输出',
    progressText: DRAFT_PREPARING,
    failureText: 'AI 初稿生成失败',
  },
  audit: {
    task: 'chapter-audit',
    name: '质检',
    previewTitle: '章节审计进行中',
    progressText: '正在审计本章质量...',
    failureText: 'AI 章节审计失败',
  },
  repair: {
    task: 'chapter-repair',
    name: '自动修复',
    previewTitle: '章节审计进行中',
    progressText: '正在自动修复审计问题...',
    failureText: 'AI 章节修复失败',
  },
}

const EPISODE_STAGES: Stages = {
  ...CHAPTER_STAGES,
  draft: {
    task: 'short-drama-episode-draft',
    name: '单集剧本',
    previewTitle: '单集剧本实时输出',
    progressText: DRAFT_PREPARING,
    failureText: 'AI 单集剧本生成失败',
  },
  audit: {
    task: 'short-drama-audit',
    name: '质检',
    previewTitle: '剧本审计进行中',
    progressText: '正在审计本集剧本格式...',
    failureText: 'AI 剧本审计失败',
  },
  repair: {
    task: 'short-drama-repair',
    name: '自动修复',
    previewTitle: '短剧自动修复实时输出',
    progressText: '正在按质量建议修复短剧硬伤...',
    failureText: 'AI 短剧修复失败',
  },
}

export function stageOf<Stage extends DraftStage>(stage: Stage, isShortDrama: boolean): StageDefinition<Stage> {
  return (isShortDrama ? EPISODE_STAGES : CHAPTER_STAGES)[stage]
}

/** An episode has its outline in place of a memo. A repair joins the plan only when the audit asks for one. */
export function planStages(isShortDrama: boolean, withQualityCheck: boolean): DraftStage[] {
  const stages: DraftStage[] = isShortDrama ? ['draft'] : ['memo', 'draft']
  return withQualityCheck ? [...stages, 'audit'] : stages
}

/** What the texts of a run call the thing being written. */
export function subjectOf(isShortDrama: boolean): string {
  return isShortDrama ? '本集剧本' : '本章'
}
