// What an episode's audit and its repair are both told about it.

import { block, blocks, field, targetWordCountOf, textOf } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import type { PromptCapabilityId } from '@shared/skills/types'
import { asRecord } from '@shared/values'
import { formatTextBehind, passagesBlock } from '../prompt/story'
import { compileShortDramaWritingSpec, formatCompiledShortDramaWritingSpec } from '../writing/episode-spec'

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
  // The constraints have a block of their own in both prompts.
  const facts = context.projectConstraints ? { ...context, knowledgeDocuments: [] } : context
  const spec = compileShortDramaWritingSpec(facts, {
    targetWordCount: targetWordCountOf(context),
    outlineAdherenceMode: isStrictOutline(context) ? 'strict' : 'creative',
    purpose,
  })
  return formatCompiledShortDramaWritingSpec(spec)
}

/** What the draft was told of the texts around it: whoever didn't know it would fault what follows from them. */
export const textsAround = (context: AiTaskContext): string =>
  blocks(passagesBlock(context), formatTextBehind(context.textBehind, '集'))

export function deterministicReportBlock({ deterministicReport }: AiTaskContext): string {
  return block('确定性质检报告', JSON.stringify(asRecord(deterministicReport), null, 2))
}

export const constraintsBlock = ({ projectConstraints }: AiTaskContext): string =>
  block('项目约束', textOf(projectConstraints), '无')
