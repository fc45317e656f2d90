// What a new record of the cast says until its author writes something. No model is told of it.

export const NEW_CHARACTER_DESCRIPTION = '这是一名新加入项目的角色草稿。你可以继续补充身份、背景、动机与冲突。'
export const UNSET_ROLE = '待设定'
export const UNFINISHED_TAG = '待完善'
export const NEW_ORGANIZATION_DESCRIPTION =
  '这里记录组织定位、资源边界和它在故事中的作用，方便后续接入关系图与章节推进。'
export const NEW_MOTTO = '待补充组织口号'
export const NEW_MEMBERSHIP_NOTES = '待补充归属说明'
export const NEW_RELATIONSHIP_TYPE = '待定义关系'
export const NEW_RELATIONSHIP_DESCRIPTION = '补充两人之间的合作、对立、情感张力或利益绑定，后续可直接服务章节冲突编排。'

const STAND_INS = new Set([
  NEW_CHARACTER_DESCRIPTION,
  UNSET_ROLE,
  UNFINISHED_TAG,
  NEW_ORGANIZATION_DESCRIPTION,
  NEW_MOTTO,
  NEW_MEMBERSHIP_NOTES,
  NEW_RELATIONSHIP_TYPE,
  NEW_RELATIONSHIP_DESCRIPTION,
])

/** The text without what nobody has written. */
export const writtenText = (text: string): string => (STAND_INS.has(text.trim()) ? '' : text)
