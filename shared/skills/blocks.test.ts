/*
 * Pins the exact text of three prompt blocks: skills preloaded for a draft, excerpts of mounted
 * skills, and the index an agent reads. The fixtures are short words or long runs of one
 * character, so expected counts can be added up by hand. A changed limit, heading or separator in
 * the builders shows up here.
 */
import { aSkill } from '@shared/testing/skills'
import { describe, expect, it } from 'vitest'
import { buildSkillIndex } from './agent-blocks'
import { buildDraftSkillPreloadBlock, DRAFT_SKILL_PRELOAD_LIMITS } from './draft-block'
import { formatMountedSkills } from './mounted-block'

/**
 * File names come from the position, so a blank reference still uses up a number.
 */
function mounted(id: string, body: string, ...references: string[]) {
  const referenceContents = references.map((content, index) => ({ file: `${index}.md`, content }))
  return { id, name: id, content: `---\nname: ${id}\n---\n${body}`, referenceContents }
}

describe('the block of a draft', () => {
  it('lays in required skills first, without front matter and blank files', () => {
    const skills = [mounted('甲', '甲法', ' ', '细则\n'), mounted('乙', '乙法')]
    const { block, loadedChars } = buildDraftSkillPreloadBlock(skills, { requiredSkillIds: new Set(['乙']) })
    // The pattern also takes out the summary line, whose name begins the same way.
    expect(block.replace(/<!-- VQ_DRAFT_SKILL_PRELOAD.* -->\n/g, '')).toBe(
      '\n\n## 写作 Skill 与技法参考（客户端已按精确路由和预算直接预载，无需工具加载）\n\n' +
        '### 乙（强制 Skill） — SKILL.md\n乙法\n\n### 甲 — SKILL.md\n甲法\n\n### 甲 — 1.md\n细则',
    )
    // Two characters each from 乙法, 甲法 and the trimmed 细则; headings and comments do not count.
    expect(loadedChars).toBe(6)
    expect(buildDraftSkillPreloadBlock([mounted('空', '')]).block).toBe('')
  })

  it('keeps every budget and says which one cut a file', () => {
    const long = '墨'.repeat(9000)
    const skills = [mounted('a', long, '短', long, long, long, long, long, '多'), mounted('b', long, long, long)]
    const { block, diagnostics } = buildDraftSkillPreloadBlock(skills)
    // Skill a takes 8000 + 1 + 8000 and has 7999 of its 24,000 left for the next file. Skill b
    // starts with 16,000 of the overall 40,000, so its first reference meets a remainder of
    // exactly 8000, where the global budget is named ahead of the file limit.
    expect(diagnostics.map(({ status, reason, loadedChars }) => [status, reason, loadedChars])).toEqual([
      ['truncated', 'file-limit', 8000],
      ['loaded', undefined, 1],
      ['truncated', 'file-limit', 8000],
      ['truncated', 'skill-budget', 7999],
      ...Array(3).fill(['skipped', 'skill-budget', 0]),
      ['skipped', 'reference-count-limit', 0],
      ['truncated', 'file-limit', 8000],
      ['truncated', 'global-budget', 8000],
      ['skipped', 'global-budget', 0],
    ])
    expect(block.match(/[墨短多]/g)).toHaveLength(DRAFT_SKILL_PRELOAD_LIMITS.maxCharsAllSkills)
    expect(block).toContain('"loadedChars":40000,"loadedFiles":1,"truncatedFiles":5,"skippedFiles":5} -->')
  })
})

it('shows excerpts of the first four mounted skills', () => {
  const limits = { bodyCharLimit: 2, referenceCharLimit: 1, referenceCharLimits: { '1.md': 3 } }
  expect(formatMountedSkills([mounted('甲', '\n一二三', '子丑', '寅卯辰巳'), mounted('乙', '四')], limits)).toBe(
    'Skill 1：甲\n内容摘录：\n一二\n\n相关参考资料：\n  [参考: 0.md]\n  子\n\n  [参考: 1.md]\n  寅卯辰\n\nSkill 2：乙\n内容摘录：\n四',
  )
  expect(formatMountedSkills(Array(5).fill(mounted('甲', '一'))).match(/^Skill/gm)).toHaveLength(4)
})

it('keeps the index of skills short', () => {
  const referenceFiles = Array.from({ length: 21 }, (_, index) => `${index}.md`)
  const index = buildSkillIndex([
    aSkill('a', {}, { description: `头\n ${'长'.repeat(300)}`, referenceFiles }),
    aSkill('b'),
  ])
  // 头 and the one space left of the line break use two of the 240 characters, hence 238.
  expect(index).toContain(`\n\n- a：头 ${'长'.repeat(238)}\n  references:\n    - 0.md\n`)
  expect(index).toMatch(/- 19\.md\n {4}- …（共 21 个文件，调用 skill_glob 查看完整列表）\n- b：$/)
  expect(buildSkillIndex([])).toBe('')
})
