import { stripSkillFrontmatter } from './frontmatter'
import type { PickedSkill } from './types'

const MAX_SHOWN_SKILLS = 4
const EXCERPT_CHARS = 2000

interface MountedSkillLimits {
  bodyCharLimit?: number
  referenceCharLimit?: number
  /** By the file's path in its package. */
  referenceCharLimits?: Readonly<Record<string, number>>
}

type MountedSkill = Pick<PickedSkill, 'name' | 'content' | 'referenceContents'>

const excerpt = (text: string, limit = EXCERPT_CHARS) => text.slice(0, Math.max(1, limit))

/** The excerpts of a task's skills that its handler places in the prompt. */
export function formatMountedSkills(skills: readonly MountedSkill[], limits: MountedSkillLimits = {}): string {
  const blocks = skills.slice(0, MAX_SHOWN_SKILLS).map((skill, index) => {
    const body = excerpt(stripSkillFrontmatter(skill.content).trim(), limits.bodyCharLimit)
    const references = skill.referenceContents.map(({ file, content }) => {
      return `  [参考: ${file}]\n  ${excerpt(content, limits.referenceCharLimits?.[file] ?? limits.referenceCharLimit)}`
    })
    const head = `Skill ${index + 1}：${skill.name}\n内容摘录：\n${body}`
    return references.length ? `${head}\n\n相关参考资料：\n${references.join('\n\n')}` : head
  })
  return blocks.join('\n\n')
}
