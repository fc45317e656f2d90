// What the studio writes into a record until somebody writes something there.

import { trimmedText } from '@shared/values'
import { isDefaultSummary, isPlaceholderVolumeSummary } from './outline'
import { workflowDocumentDefinitions } from './workflow-documents'

export const NEW_CHARACTER_DESCRIPTION = '这是一名新加入项目的角色草稿。你可以继续补充身份、背景、动机与冲突。'
export const UNSET_ROLE = '待设定'
export const UNFINISHED_TAG = '待完善'
export const NEW_ORGANIZATION_DESCRIPTION =
  '这里记录组织定位、资源边界和它在故事中的作用，方便后续接入关系图与章节推进。'
export const NEW_ORGANIZATION_TYPE = '中立势力'
export const NEW_MOTTO = '待补充组织口号'
export const NEW_MEMBERSHIP_NOTES = '待补充归属说明'
export const NEW_RELATIONSHIP_TYPE = '待定义关系'
export const NEW_RELATIONSHIP_DESCRIPTION = '补充两人之间的合作、对立、情感张力或利益绑定，后续可直接服务章节冲突编排。'
export const NEW_SCENE_DESCRIPTION = '补充这个场景的空间特征、叙事功能和常驻冲突。'
export const NEW_SETTING_CONTENT = '这里是新的世界观设定草稿。你可以继续补充时代背景、法则机制或地理环境细节。'
export const NEW_INSPIRATION_CONTENT = '这里记录一个可以继续扩写的灵感片段，你可以补充场景、冲突、情绪或关键台词。'
export const NEW_ITEM_CONFLICT = '新的冲突正在酝酿。'
export const NEW_ITEM_SUMMARY = '这里是新的剧情大纲节点草稿，可以继续补充剧情推进、角色目标和关键转折。'

// What is written where an answer of the AI has left something out.
export const UNTOLD_PLOT = 'AI 未返回有效剧情摘要'
export const UNTOLD_EPISODE_CONFLICT = '本集主事件'

// What a reading of the text puts where it found nothing.
export const UNCONFIRMED_ROLE = '待确认角色'
export const DEFAULT_CHARACTER_DESCRIPTION = '从正文中提取的角色候选。'
export const ROSTER_SCENE_DESCRIPTION = '正文证据支持的真实空间。'
export const DEFAULT_SCENE_DESCRIPTION = '从正文中提取的场景节点。'
export const UNDESCRIBED_SCENE = '未填写场景设定'
export const UNDESCRIBED_PROP = '所选范围未交代道具外观。'

const STAND_INS = new Set([
  NEW_CHARACTER_DESCRIPTION,
  UNSET_ROLE,
  UNFINISHED_TAG,
  NEW_ORGANIZATION_DESCRIPTION,
  NEW_MEMBERSHIP_NOTES,
  NEW_RELATIONSHIP_TYPE,
  NEW_RELATIONSHIP_DESCRIPTION,
  NEW_SCENE_DESCRIPTION,
  NEW_SETTING_CONTENT,
  NEW_INSPIRATION_CONTENT,
  NEW_ITEM_CONFLICT,
  NEW_ITEM_SUMMARY,
  UNTOLD_PLOT,
  UNTOLD_EPISODE_CONFLICT,
  DEFAULT_CHARACTER_DESCRIPTION,
  DEFAULT_SCENE_DESCRIPTION,
  ROSTER_SCENE_DESCRIPTION,
  UNCONFIRMED_ROLE,
  UNDESCRIBED_SCENE,
  UNDESCRIBED_PROP,
  ...workflowDocumentDefinitions.map(({ defaultContent }) => defaultContent),
])

/** What an opening or a form has put where nothing was said, and a model where it has left something out. */
const UNSAID = /^待补充[^，。：\n]{0,9}[。：]?$/

const IMPORT_NOTE = /^从《.*》导入(?:，约 [\d,]+ 字|的大纲分组)。$/
const AWAITED_COLLECTION = /^等待融合画布生成并确认本阶段(?:章节大纲|集纲)。$/

/** Longer than any of them, but for the name of an imported file. */
const LONGEST = 300

/**
 * Whether nobody has written the text: there is none, or it is one of the studio's own. Such a text is replaced without
 * a question, and no model is told of it. An author's own 暂无 is his.
 */
export function isStandIn(value: unknown): boolean {
  const text = trimmedText(value)
  if (!text) return true
  if (text.length > LONGEST) return false
  if (STAND_INS.has(text) || isDefaultSummary(text) || isPlaceholderVolumeSummary(text)) return true
  return [UNSAID, IMPORT_NOTE, AWAITED_COLLECTION].some((form) => form.test(text))
}

/** What an adaptation has left open in a plot card, or in the description of somebody. */
const OPEN_LINES =
  /^(?:【(?:主角(?:目标|行动|阻力|结果|状态变化)|下一步钩子|冲突|结果|情绪效果)】|身份地位：)待补充(?:\n|$)/gm

/** The text without what nobody has written. */
export const writtenText = (text: string): string => (isStandIn(text) ? '' : text.replace(OPEN_LINES, ''))

/** An ordinary word, which may also be the title of a setting. */
const isUnsetType = (key: string, value: unknown) => key === 'type' && value === NEW_ORGANIZATION_TYPE

/** The same for all texts of a record or list: what a prompt is built from passes through here. */
export function withoutStandIns<Value>(value: Value): Value
export function withoutStandIns(value: unknown): unknown {
  if (typeof value === 'string') return writtenText(value)
  if (Array.isArray(value)) return value.map(withoutStandIns)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, part]) => [key, isUnsetType(key, part) ? '' : withoutStandIns(part)]),
  )
}
