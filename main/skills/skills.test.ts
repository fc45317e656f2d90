import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { createMemoryChannels } from '@main/channels/memory-channels'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { STORYBOARD_OPTIONS_CONTRACT } from '@shared/storyboard/catalog'
import { aSkillCall } from '@shared/testing/skills'
import { expect, it, onTestFinished } from 'vitest'
import { registerSkillChannels } from './channels'
import { createSkillRegistry } from './registry'
import { createSkills } from './skills'
import { skillText, writeFiles } from './testing'

const STANDARDS = 'references/review-standards.md'

function setUp(files: Record<string, string> = {}) {
  const root = writeFiles(temporaryDirectory(), {
    'builtin/short-drama-main/SKILL.md': skillText(
      '每集以卡点收尾。',
      'tasks: [short-drama-episode-draft, short-drama-audit, short-drama-review]',
      'references:',
      `  - file: ${STANDARDS}`,
      '  - file: references/first.md',
      '    loadWhen:',
      '      chapterIndexMax: 1',
    ),
    [`builtin/short-drama-main/${STANDARDS}`]: '审'.repeat(13_000),
    'builtin/short-drama-main/references/first.md': '首集三秒入戏。',
    'builtin/story-long-write/SKILL.md': skillText('长篇要留伏笔。'),
    ...files,
  })
  const registry = createSkillRegistry({ builtinDir: join(root, 'builtin'), projectSkillsDir: join(root, 'projects') })
  const db = openDatabase(':memory:')
  onTestFinished(() => void db.close())
  const skills = createSkills(registry, () => db)
  const channels = createMemoryChannels()
  registerSkillChannels(channels, registry, { syncCloudSkills: async () => [], readCloudSkillState: async () => [] })

  async function prepare(task: AiTaskKind, context: AiTaskContext) {
    const request = { task, settings: {}, context: { projectId: 'p1', ...context } }
    const { skills: picked } = await skills.resolveTaskSkills(request, {})
    const input = skills.buildPromptInput(request, picked, undefined, { defaultCapabilities: ['chapters'] })
    const { block } = skills.buildDraftSkillPreloadBlock(picked, { requiredSkillIds: new Set() })
    return { usedSkillIds: picked.map(({ id }) => id), input, block }
  }

  return { root, registry, skills, channels, prepare }
}

it('gives an episode draft the short-drama skill and not the novel skill that is also on, and a chapter the reverse', async () => {
  const { prepare } = setUp()
  const projectSkills = ['short-drama-main', 'story-long-write'].map((id) => ({ id, enabled: true }))
  // By stage and trigger the novel skill would score in both.
  const context = { projectSkills, stageId: 'draft', userPrompt: '写正文', chapterIndex: 2 }

  const episode = await prepare('short-drama-episode-draft', { ...context, projectKind: 'short-drama' })
  expect(episode.usedSkillIds).toEqual(['short-drama-main'])
  expect(episode.input.capabilityPreamble.system).toMatch(/^你正在砚舟写作当前已实现的功能范围内工作。\n/)
  expect(episode.block).toContain('### short-drama-main — SKILL.md\n每集以卡点收尾。')
  expect(episode.block + episode.input.skillsBlock).not.toMatch(/story-long-write|长篇要留伏笔|首集三秒/)

  expect((await prepare('short-drama-episode-draft', { chapterIndex: 1 })).block).toContain('首集三秒入戏。')
  expect((await prepare('chapter-first-draft', { ...context, projectKind: 'novel' })).usedSkillIds).toEqual([
    'story-long-write',
  ])
})

it.each<[AiTaskKind, number]>([
  ['short-drama-audit', 2000],
  ['short-drama-review', 8000],
])('shows %s %i characters of the review standards', async (task, length) => {
  const { input } = await setUp().prepare(task, {})
  expect(input.skillsBlock.match(/审/g)).toHaveLength(length)
})

it('sees a package that was added, changed or removed from the next task on, and reads no other again', async () => {
  const { root, registry, prepare } = setUp()
  const draft = async (projectId = 'p1') => (await prepare('chapter-first-draft', { projectId })).block
  const own = 'projects/p1/story-long-write'
  expect(await draft()).toContain('长篇要留伏笔。')
  const untouched = registry.getSkillById('short-drama-main', 'p1')

  writeFiles(root, { [`${own}/SKILL.md`]: skillText('本书的写法') })
  expect(await draft()).toContain('本书的写法')
  expect(await draft('p2')).not.toContain('本书的写法')

  writeFiles(root, { [`${own}/SKILL.md`]: skillText('改过以后的写法') })
  expect(await draft()).toContain('改过以后的写法')
  writeFiles(root, { [`${own}/references/deep/new.md`]: '新' })
  await draft()
  expect(registry.getSkillById('story-long-write', 'p1')?.referenceFiles).toEqual(['references/deep/new.md'])

  rmSync(join(root, own), { recursive: true })
  expect(await draft()).toContain('长篇要留伏笔。')
  expect(registry.getSkillById('short-drama-main', 'p1')).toBe(untouched)
})

it('lists the skills to pages, and never those of a folder that a project id points to', async () => {
  const { channels } = setUp({ 'projects/p1/own/SKILL.md': '---\nname: 自家\nsource: private\n---\n正文\n' })
  const builtin = [{ id: 'short-drama-main', referencesCount: 2 }, { id: 'story-long-write' }]
  expect(await channels.invoke('scanProjectSkills', ' p1 ')).toMatchObject({
    skills: [{ id: 'own', scope: 'project', source: '' }, ...builtin],
    storyboardOptionsContract: STORYBOARD_OPTIONS_CONTRACT,
    cloudSkills: [],
  })
  for (const projectId of [undefined, '.', '../projects/p1', 'p2/../p1']) {
    expect(await channels.invoke('scanProjectSkills', projectId)).toMatchObject({ skills: builtin })
  }
  expect(await channels.invoke('getProjectSkillsContext', 'p1')).toMatchObject({
    skills: [{ id: 'own', name: '自家', description: '', content: '正文' }, {}, {}],
  })
  expect(await channels.invoke('getProjectSkillsContext', '')).toEqual({ success: true, skills: [] })
  expect(await channels.invoke('importProjectSkillsPackage', 'p1')).toMatchObject({ canceled: true })
})

it('goes on with the skills it knows when a folder cannot be listed', async () => {
  const { channels, prepare } = setUp({ 'projects/p1': 'a file in place of the folder' })
  expect((await prepare('chapter-first-draft', { projectId: 'p1' })).usedSkillIds).toEqual(['story-long-write'])
  expect(await channels.invoke('scanProjectSkills', 'p1')).toMatchObject({
    success: true,
    skills: [{}, {}],
    warning: expect.stringContaining('ENOTDIR'),
  })
  expect(await channels.invoke('getProjectSkillsContext', 'p1')).toEqual({ success: true, skills: [] })
  expect(await channels.invoke('updateRemoteProjectSkills', 'p1')).toMatchObject({ success: false })
})

it("hints at the skills that this project's chapter drafts loaded most", async () => {
  const { skills } = setUp()
  expect(await skills.buildSkillUsageHint('p1')).toBe('')
  const [a, b] = [aSkillCall('a'), aSkillCall('b')]
  await skills.recordSkillUsage('p1', 'chapter-first-draft', [a, b, aSkillCall('b', 'error')])
  await skills.recordSkillUsage('p1', 'chapter-first-draft', [aSkillCall('a', 'ok', 'skill_glob'), aSkillCall('')])
  await skills.recordSkillUsage('p1', 'chapter-assistant', [a])
  await skills.recordSkillUsage('p2', 'chapter-first-draft', [a])
  expect(await skills.buildSkillUsageHint('p1')).toMatch(/：\n- b（最近 2 次使用）\n- a（最近 1 次使用）$/)
})
