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

test.each([
  [
    'a table of contents',
    ['目录', '第1章 归来', '第2章 宴', '第3章 雨', '', '第1章 归来', 0, '第2章 宴', 0, '第3章 雨', 0],
  ],
  ['headings on two lines', ['第1章 归来', '', '第1章 归来', 0, '第2章 宴', '第2章 宴', 0, '第3章 雨', '第3章 雨', 0]],
  ['a lesson that is no chapter', ['第1章 归来', 0, '第二节课下课了，', 0, '第2章 宴', 0, '第3章 雨', 0]],
  ['a word before each heading', ['正文 第1章 归来', 0, '正文 第2章 宴', 0, '正文 第3章 雨', 0]],
  ['bare numbers', ['1、归来', 0, '2、宴', 0, '3、雨', 0]],
  ['volumes', ['第一卷 春', '', '第1章 归来', 0, '第二卷 夏', '卷首语', '第2章 宴', 0, '第3章 雨', 0]],
  ['headings of Taiwan', ['第一節 歸來', 0, '第二節 宴', 0, '第三節 雨', 0]],
])('a book with %s has its three chapters, and nothing of it is lost', (_, lines) => {
  const text = lines.map((line) => line || (line === 0 ? '她回来了。' : '')).join('\n')
  const index = buildAdaptationChapterIndex(text, CHAPTER_READING)
  expect(index.map(({ number }) => number)).toEqual([1, 2, 3])
  expect(index.map((chapter) => text.slice(chapter.startOffset, chapter.endOffset)).join('')).toBe(text)
  const chapters = splitLongTextChapters(text, 'w', '灯船', CHAPTER_READING)
  expect(chapters.filter(({ title }) => title !== '前言')).toHaveLength(3)
  expect(chapters.map((chapter) => chapter.text).join('')).toBe(text)
})

test('an ordinary book is cut as before, so that its readings are not paid for again', () => {
  const text = '　　第一章 归来\n她回来了。\n\n  \n第二章 宴 \r\n席间。\n\n## 第三章\n雨。\n第1105章\n完'
  expect(buildAdaptationChapterIndex(text, CHAPTER_READING)).toEqual(buildAdaptationChapterIndex(text, 3))
  const plain = text.replace('## ', '')
  expect(splitLongTextChapters(plain, 'w', '灯船', CHAPTER_READING)).toEqual(splitLongTextChapters(plain, 'w', '灯船'))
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
