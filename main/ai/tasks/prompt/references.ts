// What a prompt takes from outside the story: writing style, skills and retrieved knowledge.

import type { PromptInput } from '@shared/ai/handler'
import { block, isShortDrama, lines, optionalBlock, optionalField, textOf } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { asList, asRecord, recordList } from '@shared/values'

export function resolveWritingStyleInstruction(context: AiTaskContext): string {
  const label = textOf(context.writingStyleLabel)
  const prompt = textOf(context.writingStylePrompt)
  if (label && prompt) return `当前项目的默认写作风格是“${label}”，输出必须遵循以下风格要求：${prompt}`
  if (label) return `当前项目的默认写作风格是“${label}”，输出要始终保持这一风格。`
  return prompt ? `输出必须遵循以下风格要求：${prompt}` : '使用最贴合作品题材的自然表达。'
}

/** For what is filed away: a manuscript's style may narrate as 我, or hide what its reader is not to know yet. */
export const writingStyleForNotes = (context: AiTaskContext): string =>
  lines(
    resolveWritingStyleInstruction(context),
    '这里写的是供日后查阅的资料，不是正文：人物写名字，已定的事实和因果都直说，不为悬念隐去。风格里的人称、视角和留白只用于正文，在这里只影响用词。',
  )

/** For work under rules of its own: the author's wishes bind it, the preset only where `above` says nothing else. */
export const writingRules = ({ writingWishes, writingStylePrompt }: AiTaskContext, above: string): string =>
  lines(
    optionalField('作者的写作要求', writingWishes),
    optionalField(`默认写作风格（与${above}不一致的地方，以它们为准）`, writingStylePrompt),
  )

/** `rule` is for works of which only functions may be borrowed. The original of an adaptation is none of them. */
export function referenceWorksRule({ selectedReferenceWorks }: AiTaskContext, rule: string): string {
  const roles = recordList(selectedReferenceWorks).map(({ referenceRole }) => referenceRole)
  const hasOriginal = roles.includes('original')
  return lines(
    !(hasOriginal && roles.every((role) => role === 'original')) && rule,
    hasOriginal &&
      'referenceRole 为 original 的是本项目所改编的原作，不是参考资产：它的人物、设定、事件和台词就是改编的依据，可以照用。',
  )
}

/** For the stages around a draft, which would otherwise plan, fault and mend against what the author asked of it. */
export function authorWishesBlock({ authorWishes }: AiTaskContext): string {
  return optionalBlock('作者对本稿的要求（照此写的内容不算问题，也不得改掉）', textOf(authorWishes))
}

export function normalizeProjectSkillContextEntry(value: unknown) {
  const { id, name, description, content } = asRecord(value)
  const entry = { id: textOf(id), name: textOf(name), description: textOf(description), content: textOf(content) }
  return entry.id && entry.name && entry.content ? entry : undefined
}

export function formatProjectSkillsContext(entries: unknown, maxSkills = 8): string {
  return asList(entries)
    .flatMap((entry) => normalizeProjectSkillContextEntry(entry) ?? [])
    .slice(0, maxSkills)
    .map(({ name, description, content }, index) =>
      lines(
        `项目 Skill ${index + 1}：${name}`,
        optionalField('说明', description),
        block('内容摘录', content.slice(0, 2200)),
      ),
    )
    .join('\n\n')
}

export const enabledSkillsBlock = ({ skillsBlock }: PromptInput): string => block('当前项目启用 skills', skillsBlock)

/** For tasks in which only a short drama consults its skill. */
export function dramaSkillBlock({ context, skillsBlock }: PromptInput): string {
  return isShortDrama(context) ? optionalBlock('当前挂载的短剧 skill', skillsBlock) : ''
}

export function retrievedKnowledgeBlock({ knowledgeBlock }: PromptInput): string {
  return optionalBlock('检索到的项目记忆与参考资料', knowledgeBlock)
}
