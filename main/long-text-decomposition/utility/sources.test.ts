import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { buildAdaptationChapterIndex, CHAPTER_READING } from '@shared/adaptation/chapter-index'
import { expect, test } from 'vitest'
import { modelsWith } from '../store/testing'
import { readReferenceSource, splitLongTextChapters } from './reference-source'
import { createLongTextSkillLoader } from './skill-loader'

test.each([
  ['没有标题', ['雾港']],
  ['\n　第一章 渡口\n雨停了。\n第2回\n第二天。', ['第一章 渡口', '第2回']],
  ['序\n第一千章\n他说第二章。', ['前言', '第一千章']],
])('a reference text is split at its headings: %j', (text, titles) => {
  const chapters = splitLongTextChapters(text, 'w', '雾港')
  expect(chapters.map(({ title }) => title)).toEqual(titles)
  expect(chapters.map((chapter) => chapter.text).join('')).toBe(text.replace(/^\n/, ''))
})

test('the index of an adaptation reads the numbers of headings, and cuts a text without two of them', () => {
  const headings = ['序', '第一百二十三章', '## 第 十五 回', '第二十章', '第十卷', '第７章'].join('\r\n正文\r\n')
  expect(buildAdaptationChapterIndex(headings).map(({ number }) => number)).toEqual([123, 15, 20, 10, 5])
  const pieces = buildAdaptationChapterIndex('第一章\n'.padEnd(12_001, '雨'))
  expect(pieces.map(({ characterCount }) => characterCount)).toEqual([6000, 6000, 1])
})

test('a new adaptation reads the prologue with the first chapter', () => {
  const text = '楔子\n仓库起火。\n第一章 归来\n她回来了。\n第二章 宴\n'
  const read = (reading?: number) =>
    buildAdaptationChapterIndex(text, reading).map((chapter) => text.slice(chapter.startOffset, chapter.endOffset))
  expect(read(CHAPTER_READING).join('')).toBe(text)
  expect(read(2).join('')).toBe(text.slice(text.indexOf('第一章')))
})

test('a link out of the reference folder is not followed', async () => {
  const [root, outside] = [temporaryDirectory(), join(temporaryDirectory(), 'secret.txt')]
  writeFileSync(outside, '秘密')
  symlinkSync(outside, join(root, 'w.txt'))
  await expect(readReferenceSource({ id: 'w', root, path: join(root, 'w.txt') })).rejects.toThrow('超出资料目录')
})

test('a job gets the required skills and the best others, whole or not at all', async () => {
  const roots = { builtinRoot: temporaryDirectory(), projectRoot: temporaryDirectory(), cloudRoots: [] }
  function add(folder: string, head: string, body = '方法') {
    mkdirSync(folder, { recursive: true })
    const manifest = `manifest:\n  enabled: true\n  compatibility: native\n  tasks: [reference-style-analysis]\n  ${head}`
    writeFileSync(join(folder, 'SKILL.md'), `---\ndescription: 方法\n${manifest}\n---\n${body}`)
  }
  for (const [at, id] of [...'abcde'].entries()) add(join(roots.builtinRoot, id), `priority: ${at + 1}`)
  add(join(roots.builtinRoot, 'must'), 'required: true')
  add(join(roots.projectRoot, 'p1', 'a'), 'priority: 9')
  add(join(roots.projectRoot, 'p2', 'huge'), 'priority: 9', '长'.repeat(256_000))
  const load = createLongTextSkillLoader(roots)
  const ids = async (projectId: string, method = 'longtext-3') => {
    const job = { id: projectId + method, projectId, goals: ['full-book' as const], models: modelsWith(method) }
    const skills = await load({ job, topic: 'reading', context: { projectSkills: [{ id: 'd', enabled: false }] } })
    return skills.map(({ id }) => id)
  }
  expect(await ids('p1')).toEqual(['must', 'a', 'e', 'c'])
  expect(await ids('p1', 'asset-simple-1')).toEqual([])
  await expect(ids('p2')).rejects.toThrow('长文方法资料超过完整预载预算')
})
