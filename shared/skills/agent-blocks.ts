// Tell an agent which skills it can open with its tools.
import { collapseWhitespace } from '@shared/text/plain-text'
import type { SkillDefinition } from './types'

/**
 * Counted after whitespace is collapsed, so a line break and the indent after it cost one of the
 * 240 characters.
 */
const MAX_DESCRIPTION_CHARS = 240
const MAX_LISTED_FILES = 20
const MAX_HINTED_SKILLS = 5

type IndexedSkill = Pick<SkillDefinition, 'id' | 'description' | 'referenceFiles'>

export interface SkillUsage {
  skillId: string
  usageCount: number
}

function indexEntry({ id, description, referenceFiles }: IndexedSkill): string[] {
  const lines = [`- ${id}：${collapseWhitespace(description).slice(0, MAX_DESCRIPTION_CHARS)}`]
  if (referenceFiles.length) lines.push('  references:')
  lines.push(...referenceFiles.slice(0, MAX_LISTED_FILES).map((file) => `    - ${file}`))
  // Twenty files fit without a note. With 21, the last gives way to a line with the full count and
  // the tool that lists them all.
  if (referenceFiles.length > MAX_LISTED_FILES) {
    lines.push(`    - …（共 ${referenceFiles.length} 个文件，调用 skill_glob 查看完整列表）`)
  }
  return lines
}

export function buildSkillIndex(skills: readonly IndexedSkill[]): string {
  if (!skills.length) return ''
  return [
    '',
    '## 可用 SKILLS（按需加载，不要一次性全部加载）',
    '',
    '当前任务可访问的 skill 索引如下，每个 skill 列出了已安全发现的本地文本参考文件。',
    '判断哪些参考文件与当前任务相关后，用 `skill_read_reference` 直接读对应文件；',
    '想看 SKILL.md 主体用 `skill_load`；想列其他子目录用 `skill_glob`。',
    '不相关的文件不要加载，避免浪费上下文。',
    '',
    ...skills.flatMap(indexEntry),
  ].join('\n')
}

/**
 * Nothing is sorted here: the first five entries are taken as they come, so the caller's order
 * decides which skills are named. No usage gives the empty text, not a bare heading.
 */
export function formatSkillUsageHint(usage: readonly SkillUsage[]): string {
  if (!usage.length) return ''
  return [
    '',
    '## 历史 Skill 使用偏好',
    '',
    '以下 skill 在最近的章节生成中被频繁加载，可优先考虑：',
    ...usage.slice(0, MAX_HINTED_SKILLS).map(({ skillId, usageCount }) => `- ${skillId}（最近 ${usageCount} 次使用）`),
  ].join('\n')
}
