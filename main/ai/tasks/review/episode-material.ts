// What an episode's audit and its repair are both told about it.
import type { AiTaskContext } from '@shared/ai/types'
import type { PromptCapabilityId } from '@shared/skills/types'
import { asRecord } from '@shared/values'
import { block, field, lines, targetWordCountOf, textOf } from '../prompt/layout'
import { compileShortDramaWritingSpec, formatCompiledShortDramaWritingSpec } from '../writing/episode-spec'
import { collectLockedOutlineDialogues, formatLockedOutlineDialogues } from '../writing/locked-dialogues'

export const EPISODE_CAPABILITIES: readonly PromptCapabilityId[] = [
  'settings',
  'chapters',
  'worldview',
  'characters',
  'relations',
  'outline',
  'writing-style',
  'project-skills',
]

export const isStrictOutline = (context: AiTaskContext): boolean => context.outlineAdherenceMode === 'strict'

export const listField = (label: string, entries: readonly string[], separator = ' / '): string =>
  field(label, entries.join(separator))

export function writingContract(context: AiTaskContext, purpose: 'audit' | 'repair'): string {
  const spec = compileShortDramaWritingSpec(context, {
    targetWordCount: targetWordCountOf(context),
    outlineAdherenceMode: isStrictOutline(context) ? 'strict' : 'creative',
    purpose,
  })
  return formatCompiledShortDramaWritingSpec(spec)
}

export function deterministicReportBlock({ deterministicReport }: AiTaskContext): string {
  return block('确定性质检报告', JSON.stringify(asRecord(deterministicReport), null, 2))
}

export function episodeFacts(context: AiTaskContext): string {
  return lines(
    field('项目标题', context.projectTitle),
    field('短剧题材', context.projectGenre),
    field('当前分集标题', context.chapterTitle),
    field('当前分集集纲', context.chapterSummary),
    field('集纲执行模式', isStrictOutline(context) ? '严格按集纲' : '自由发挥'),
    field('上一集实际正文参考', JSON.stringify(context.previousEpisodeHandoff ?? null)),
    field('下一集边界', JSON.stringify(context.nextEpisodeBoundary ?? null)),
    field('集纲锁定台词', formatLockedOutlineDialogues(collectLockedOutlineDialogues(context)), '暂无'),
  )
}

export const constraintsBlock = ({ projectConstraints }: AiTaskContext): string =>
  block('项目约束', textOf(projectConstraints), '无')
