import { temporaryDirectory } from '@main/support/testing'
import { describe, expect, it } from 'vitest'
import { type AuthorityBlockOptions, buildRequiredSkillAuthorityBlock } from './authority-block'
import { scanSkillDefinitionsUnderRoot } from './loader'
import { skillText, writeFiles } from './testing'

async function blockOf(files: Record<string, string>, options?: AuthorityBlockOptions, context = {}) {
  const skills = await scanSkillDefinitionsUnderRoot(writeFiles(temporaryDirectory(), files), 'project')
  return buildRequiredSkillAuthorityBlock(skills, { task: 'short-drama-script-split', context }, options)
}

function laidIn(block: string) {
  return [...block.matchAll(/<!-- VQ_SKILL_PRELOAD (.*) -->/g)].map(([, json = '']) => {
    const { file, route, loadedChars, complete } = JSON.parse(json)
    return [file, route, loadedChars, complete]
  })
}

const text = (length: number) => '字'.repeat(length)

describe('within the budget', () => {
  it('puts templates first and legacy files last, and leaves a later skill its instructions', async () => {
    const block = await blockOf({
      'a/SKILL.md': skillText('[链接](linked.md)', 'references:', '  - file: gone.md', '  - file: routed.md'),
      'a/linked.md': text(30_000),
      'a/routed.md': `${text(13_000)}\n`,
      'a/references/1.md': text(50_000),
      'a/references/2.md': text(50_000),
      'a/references/output_template.md': text(25_000),
      'b/SKILL.md': '乙的做法',
      'b/references/1.md': '放不下',
    })
    expect(laidIn(block)).toEqual([
      ['references/output_template.md', 'legacy', 25_000, true],
      ['linked.md', 'markdown', 30_000, true],
      ['routed.md', 'manifest', 13_000, true],
      ['references/1.md', 'legacy', 24_000, false],
      ['references/2.md', 'legacy', 8000, false],
    ])
    expect(block).toMatch(/^\n## 唯一工作流与输出协议：当前所选 Skill\n\n/)
    expect(block).toMatch(/字\n\n### b（SKILL\.md）\n乙的做法$/)
  })

  it('gives the two-stage director its core files alone, and more room', async () => {
    const files = {
      'tarvik-director/SKILL.md': '总控',
      'tarvik-director/references/operating-manual.md': text(120_000),
      'tarvik-director/references/other.md': '无关',
      'tarvik-director/agents/openai.yaml': 'a: 1',
    }
    expect(laidIn(await blockOf(files, {}, { scriptSplitExecutionProfile: 'tarvik-auto-two-stage' }))).toEqual([
      ['agents/openai.yaml', 'core', 4, true],
      ['references/operating-manual.md', 'core', 120_000, true],
    ])
  })
})

describe('strictly', () => {
  it('follows links from file to file and cuts nothing', async () => {
    const files = {
      's/SKILL.md': '[一](d/1.md) [图](x.png)',
      's/d/1.md': '[二](2.md) [回](../SKILL.md)',
      's/d/2.md': '末\n',
    }
    const block = await blockOf(files, { strict: true, profile: 'canvas-plan' })
    expect(block).toMatch(/^\n## 本轮画布规划采用的云端 Skill\n\n/)
    expect(block).toMatch(/\n\n### s — d\/1\.md\n[^#]+\n\n### s — d\/2\.md\n末$/)
  })

  const manyFiles = Object.fromEntries(Array.from({ length: 201 }, (_, n) => [`s/references/${n}.md`, '文']))
  it.each([
    [/^SKILL_REFERENCE_INVALID$/, { 's/SKILL.md': '[根](/a.md)' }],
    [/^SKILL_REFERENCE_INVALID: references\/a\.md$/, { 's/SKILL.md': '法', 's/references/a.md': ' \n' }],
    [/^relPath 越界/, { 's/SKILL.md': '[外](../secret.md)', 'secret.md': '机密' }],
    [/^SKILL_REFERENCE_LIMIT_EXCEEDED$/, { 's/SKILL.md': '法', ...manyFiles }],
    [/^SKILL_INSTRUCTIONS_BUDGET_EXCEEDED$/, { 's/SKILL.md': '法', 's/references/a.md': text(90_000) }],
  ])('fails with %s', async (message, files) => {
    await expect(blockOf(files, { strict: true })).rejects.toThrow(message)
  })
})
