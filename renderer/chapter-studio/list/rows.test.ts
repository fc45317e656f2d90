import type { ScriptSplitRun } from '@renderer/store/split-runs'
import { aChapter, aParallelDocument, aVolume } from '@shared/testing/builders'
import { conflictCopyTitle } from '@shared/text/title-marks'
import { expect, it } from 'vitest'
import { parallelDocumentTags, pendingScriptSplitLabel } from './document-labels'
import { buildRows, filterGroups, headingsOf } from './rows'

const volumes = [aVolume({ id: 'v1', title: '旧账' }), aVolume({ id: 'v2', title: '盐路' })]
const aRun = (fields: Partial<ScriptSplitRun> = {}): ScriptSplitRun => ({
  taskKey: 'r',
  projectId: 'p1',
  chapterId: 'a',
  skillId: 'director-storyboard-short-drama',
  skillName: '导演分镜',
  modelKey: '',
  ...fields,
})
const chapters = [aChapter({ id: 'b', volumeId: 'v2', title: '空引' }), aChapter({ id: 'a', title: '南风' })]

it.each([
  ['', [], false, 'volume:v1 chapter:a main:a document:d add:v1 volume:v2 chapter:b add:v2'],
  ['', ['chapter:a', 'volume:v2'], false, 'volume:v1 chapter:a add:v1 volume:v2'],
  ['南', ['chapter:a', 'volume:v1'], false, 'volume:v1 chapter:a main:a document:d'],
  ['盐', [], false, 'volume:v2 chapter:b'],
  ['', [], true, 'volume:v1 chapter:a volume:v2 chapter:b'],
])('lists the rows for the keyword %j, folded %j, batch mode %j', (keyword, folded, batchMode, keys) => {
  const view = { folded: new Set<string>(folded), searching: keyword !== '', batchMode }
  const documents = [aParallelDocument({ id: 'd', chapterId: 'a' })]
  const runs = [aRun({ documentId: 'd' })]
  const rows = buildRows(filterGroups(volumes, chapters, keyword), { documents, runs }, view)
  expect(rows.map(({ key }) => key).join(' ')).toBe(keys)
})

it.each(['12', '第十二章', '第 12 章', '12 夜航', '夜航'])('finds 第十二章 by %s', (keyword) => {
  const numbered = ['第十二章：夜航', '第三章 旧账'].map((title, at) => aChapter({ id: `n${at}`, title }))
  expect(filterGroups(volumes, numbered, keyword).flatMap((group) => group.chapters.map(({ id }) => id))).toEqual([
    'n0',
  ])
})

it('lists a split that has no document yet, also under a chapter without any', () => {
  const view = { folded: new Set<string>(), searching: false, batchMode: false }
  const rows = buildRows(
    filterGroups(volumes, chapters, '盐'),
    { documents: [], runs: [aRun({ chapterId: 'b' })] },
    view,
  )
  expect(rows.map(({ key }) => key).join(' ')).toBe('volume:v2 chapter:b main:b pending:r add:v2')
})

it.each([
  [{}, '自动分镜 · 30秒生成中'],
  [{ storyboardDuration: '45', modelKey: 'cloud::gpt-5.4 ' }, '自动分镜 · 45秒 · gpt-5.4生成中'],
  [{ skillId: 'fine-storyboard-v1' }, '精细分镜生成中'],
  [{ skillId: 'other' }, '拆分中 · 导演分镜'],
])('names the split %j', (fields, label) => expect(pendingScriptSplitLabel(aRun(fields))).toBe(label))

it.each([
  [{ content: '<p>雨</p>' }, true],
  [{ title: '北风' }, false],
  [{ status: 'final' }, false],
  [{ volumeId: 'v3' }, false],
  [{ id: 'c' }, false],
] as const)('keeps its headings after the change %j: %j', (change, isKept) => {
  const before = headingsOf(chapters)
  const changed = chapters.with(1, { ...chapters[1]!, ...change })
  expect(headingsOf(changed, before) === before).toBe(isKept)
})

it('tells a copy from the storyboard that it was taken from', () => {
  const storyboard = aParallelDocument({
    title: '自动分镜',
    skillId: 'director-storyboard-short-drama',
    modelKey: 'a::b',
  })
  const tagsOf = (title: string) => parallelDocumentTags({ ...storyboard, title }).map(({ text }) => text)
  expect(tagsOf(conflictCopyTitle(storyboard.title))).toEqual(['副本'])
  expect(tagsOf(storyboard.title)).not.toContain('副本')
})
