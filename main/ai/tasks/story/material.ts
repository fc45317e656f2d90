// What the prompts about a story's material share.
import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import { block, blocks, field, lines, optionalBlock, textOf } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { asList, recordList, scalarText, scalarTextList, type UnknownRecord } from '@shared/values'
import { formatCharacterRelationships, formatOrganizationMemberships, formatOrganizations } from '../prompt/cast'
import {
  formatOpenPlotThreads,
  formatOutlineItems,
  formatWorldviewEntries,
  passagesBlock,
  workflowDocumentBlocks,
} from '../prompt/story'

export const jsonListField = (label: string, list: unknown): string => field(label, JSON.stringify(asList(list)))

export function titleAndGenre({ projectTitle, projectGenre }: AiTaskContext): string {
  return lines(field('项目标题', projectTitle), field('项目题材', projectGenre))
}

/** What holds for the whole work. Of a large setting, the names of what is not told. */
export function storyBlocks(context: AiTaskContext): string {
  const { worldviewEntries, worldviewTitles, plotThreads } = context
  const told = recordList(worldviewEntries).map(({ title }) => textOf(title))
  const others = scalarTextList(worldviewTitles).filter((title) => !told.includes(title))
  return blocks(
    workflowDocumentBlocks('项目流程文档', context),
    block('已有世界观', formatWorldviewEntries(worldviewEntries)),
    others.length > 0 && field('其他世界观词条', others.join('、')),
    optionalBlock('未收伏笔 / 活跃剧情线', formatOpenPlotThreads(plotThreads)),
  )
}

/** What the author has ruled for the whole work. */
export const constraintsBlock = ({ knowledgeDocuments }: AiTaskContext): string =>
  optionalBlock('项目约束', formatProjectConstraints(knowledgeDocuments, 'first-draft'))

/** What is written or planned already of whom or what a request is about, and what the author has ruled. */
export const factBlocks = (context: AiTaskContext): string =>
  blocks(
    constraintsBlock(context),
    optionalBlock('相关大纲', formatOutlineItems(context.outlineItems)),
    passagesBlock(context),
  )

/** The form that the author has open, one line for each label and value. */
export function formBlock(fields: [label: string, value: unknown][], fallback = ''): string {
  return block('当前表单状态', lines(...fields.map(([label, value]) => field(`- ${label}`, value, fallback))))
}

export function castTieBlocks(
  { organizations, characterRelationships, organizationMemberships, characters }: AiTaskContext,
  labels = { organizations: '已有组织', relationships: '已有角色关系', memberships: '已有成员归属' },
): string {
  return blocks(
    block(labels.organizations, formatOrganizations(organizations)),
    block(labels.relationships, formatCharacterRelationships(characterRelationships, characters)),
    block(labels.memberships, formatOrganizationMemberships(organizationMemberships, organizations, characters)),
  )
}

/** Blank texts are left out, so that each caller can fill the gap in its own words. */
export function givenTexts<Key extends string>(record: UnknownRecord, ...keys: Key[]): Partial<Record<Key, string>> {
  const texts: Partial<Record<Key, string>> = {}
  for (const key of keys) if (scalarText(record[key])) texts[key] = scalarText(record[key])
  return texts
}
