import { unusableAnswer } from '@shared/ai/fate'
import { isShortDrama, textOf } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import type { OutlineEntriesResult, OutlineNodeDraft } from '@shared/ai/writing-results'
import type { PromptCapabilityId } from '@shared/skills/types'
import { asList, asRecord, type UnknownRecord } from '@shared/values'

export const OUTLINE_CAPABILITIES: readonly PromptCapabilityId[] = [
  'settings',
  'outline',
  'worldview',
  'characters',
  'relations',
  'writing-style',
  'project-skills',
]

export const EMPTY_NODE: OutlineNodeDraft = { title: '', wordTarget: '', conflict: '', summary: '' }

export const MAX_NODES = 5
const TOKENS_PER_EPISODE = 1400

/** The usual caps suit a novel's short summaries, and would cut episode outlines of up to 900 characters. */
export function episodeOutputCap(context: AiTaskContext, episodes: number): number | undefined {
  return isShortDrama(context) ? episodes * TOKENS_PER_EPISODE : undefined
}

/** A list or record where text belongs fails, so that the repair pass asks for it again. */
export function readNodeField(node: UnknownRecord, key: keyof OutlineNodeDraft): string {
  const value = node[key] ?? ''
  if (typeof value !== 'string' && typeof value !== 'number') throw unusableAnswer(`${key} 不是文本`)
  return textOf(value)
}

export function normalizeOutline(value: unknown): OutlineNodeDraft {
  if (value === null) throw unusableAnswer('大纲节点是空的')
  const node = asRecord(value)
  return {
    title: readNodeField(node, 'title') || '新剧情节点',
    wordTarget: readNodeField(node, 'wordTarget'),
    conflict: readNodeField(node, 'conflict') || '新的冲突正在酝酿。',
    summary: readNodeField(node, 'summary'),
  }
}

export const normalizeOutlineEntries = (entries: unknown): OutlineEntriesResult => ({
  entries: asList(entries).slice(0, MAX_NODES).map(normalizeOutline),
})

export const isValidOutlineResult = ({ title, summary }: OutlineNodeDraft): boolean => title !== '' && summary !== ''

/** A node that was refused or left out is blank, and the others are paid for. */
export const areValidOutlineEntries = ({ entries }: OutlineEntriesResult): boolean => entries.some(isValidOutlineResult)
