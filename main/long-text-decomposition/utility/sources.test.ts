import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { buildAdaptationChapterIndex } from '@shared/adaptation/chapter-index'
import { expect, test } from 'vitest'
import { modelsWith } from '../store/testing'
import { cutReference, readReferenceSource } from './reference-source'
import { createLongTextSkillLoader } from './skill-loader'

test('the index of a reference text reads the numbers of headings, and cuts a text without two of them', () => {
  const headings = ['第九十九章', '第一百零一章', '## 第 十五 回', '第一〇三章', '第一○○四章', '第７章', '第一千章']
  expect(buildAdaptationChapterIndex(`${headings.join('\r\n正文\r\n')}\n完`).map(({ number }) => number)).toEqual([
    99, 101, 15, 103, 1004, 7, 1000,
  ])
  const pieces = buildAdaptationChapterIndex('第一章\n'.padEnd(12_001, '雨'))
  expect(pieces.map(({ characterCount }) => characterCount)).toEqual([6000, 6000, 1])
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
  ['a prologue', ['楔子', 0, '第1章 归来', 0, '第2章 宴', 0, '第3章 雨', 0]],
  ['volumes', ['第一卷 春', '', '第1章 归来', 0, '第二卷 夏', '卷首语', '第2章 宴', 0, '第3章 雨', 0]],
  ['headings of Taiwan', ['第一節 歸來', 0, '第二節 宴', 0, '第三節 雨', 0]],
])('a book with %s has its three chapters, and nothing of it is lost', (_, lines) => {
  const text = lines.map((line) => line || (line === 0 ? '她回来了。' : '')).join('\n')
  expect(buildAdaptationChapterIndex(text).map(({ number }) => number)).toEqual([1, 2, 3])
  expect(
    cutReference(text)
      .map((chapter) => chapter.text)
      .join(''),
  ).toBe(text)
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
