import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { loadSkillDefinitionFromDirectory, scanSkillDefinitionsUnderRoot } from './loader'
import { loadSkillReferenceFile } from './package-files'
import { skillText, writeFiles } from './testing'

const ROUTING = JSON.stringify({
  version: 1,
  common: [],
  source: { novel: [], 'screenplay-verbatim': [], 'screenplay-adapted': [] },
  performance: { native: [], 'q-expression': [], 'abstract-performance': [] },
  optional: { wuxi: ['fight.md'], 'content-review': [] },
})

it('finds packages and groups of packages, and leaves out what is deeper or leads outside', async () => {
  const root = writeFiles(temporaryDirectory(), {
    'plain/SKILL.md': '只有正文',
    'group/inner/SKILL.md': '---\nname: 内层\nsource: somewhere\n---\n正文',
    'group/deep/er/SKILL.md': '太深',
    'escaping/notes.md': '',
  })
  symlinkSync(join(root, 'plain/SKILL.md'), join(root, 'escaping/SKILL.md'))
  symlinkSync(join(root, 'plain'), join(root, 'linked'))

  expect(await scanSkillDefinitionsUnderRoot(root, 'project')).toMatchObject([
    { id: 'inner', path: 'project-skills/group/inner', source: 'somewhere', content: '---\nname: 内层\n---\n正文' },
    { id: 'plain', name: 'plain', version: '', path: 'project-skills/plain', enabled: false },
  ])
  expect(await scanSkillDefinitionsUnderRoot(join(root, 'missing'), 'project')).toEqual([])
})

it('lists linked, declared and legacy files, and only regular text files of the package', async () => {
  const links = [
    '| 表 |\n|---|\n| **[指南](docs/guide.md#开头)** |\n',
    '[空格](<docs/对 白.md>) [上级](../secret.md) [网址](https://example.test/a.md) [自己](skill.md)',
    '[别名](alias.md) [穿墙](outside/secret.md) [图](cover.png) ![图](unlinked.md) `[码](unlinked.md)`',
  ]
  const root = writeFiles(temporaryDirectory(), {
    'secret.md': '机密',
    's/SKILL.md': skillText(links.join('\n'), 'references:', '  - file: rule.txt', '  - file: ../secret.md'),
    's/docs/guide.md': '[邻居](sibling.md) [回环](docs/guide.md)',
    's/docs/sibling.md': '',
    's/docs/对 白.md': '',
    's/rule.txt': '',
    's/unlinked.md': '',
    's/cover.png': '',
    's/references/b/100%#1.md': '',
    's/references/a.md': '',
    's/references/run.js': '',
    's/storyboard-routing.json': 'no JSON',
  })
  symlinkSync(join(root, 's/unlinked.md'), join(root, 's/alias.md'))
  symlinkSync(root, join(root, 's/outside'))
  symlinkSync(join(root, 's/docs'), join(root, 's/references/docs'))

  const linked = ['docs/guide.md', 'docs/对 白.md', 'docs/sibling.md']
  const legacy = ['references/a.md', 'references/b/100%#1.md']
  expect(await scanSkillDefinitionsUnderRoot(root, 'builtin')).toMatchObject([
    {
      linkedReferenceFiles: linked,
      legacyReferenceFiles: legacy,
      referenceFiles: [...linked, 'rule.txt', ...legacy, 'storyboard-routing.json'],
      referencesCount: 7,
    },
  ])
})

it.each([
  [' ', 'relPath 不能为空'],
  ['/etc/hosts', 'relPath 必须是相对路径，禁止绝对路径'],
  ['a/../../secret.md', 'relPath 越界：a/../../secret.md 解析后位于 skill 目录之外'],
  ['link.md', 'relPath 越界：link.md 通过符号链接指向 skill 目录之外'],
])('refuses to read "%s"', async (path, message) => {
  const root = writeFiles(temporaryDirectory(), { 'secret.md': '机密', 's/SKILL.md': '' })
  symlinkSync(join(root, 'secret.md'), join(root, 's/link.md'))
  await expect(loadSkillReferenceFile({ rootDir: join(root, 's') }, path)).rejects.toThrow(message)
})

it.each<[string, Record<string, string>, string | undefined]>([
  ['a routing file whose files are there', { 'storyboard-routing.json': ROUTING, 'fight.md': '' }, '1.0.0'],
  ['one that is missing', { 'storyboard-routing.json': ROUTING }, undefined],
  ['one outside', { 'storyboard-routing.json': ROUTING.replace('fight.md', '../fight.md') }, undefined],
  [
    'an older package',
    { 'references/wuxi-integration.md': '', 'modules/wuxi-action-director/choreography.md': '' },
    '1.0.0',
  ],
  ['half of it', { 'references/wuxi-integration.md': '' }, undefined],
])('can direct fights by %s: %s', async (_name, files, version) => {
  const rootDir = writeFiles(temporaryDirectory(), { 'SKILL.md': '分镜', ...files })
  const skill = await loadSkillDefinitionFromDirectory({ rootDir, id: 's', scope: 'cloud' })
  expect(skill).toMatchObject({ referencesCount: Object.keys(files).length })
  expect(skill?.wuxiIntegrationVersion).toBe(version)
})
