import { expect, it } from 'vitest'
import { normalizeCoverWorkbenchHistory } from './cover-history'
import { formatProjectEditedAt, formatProjectWordCount } from './display'
import { isProjectId } from './id'
import { inferProjectKindFromImportPayload } from './infer-kind'
import { normalizeProjectRecord, normalizeProjectSummary } from './normalize'

const messy = {
  id: 'p1',
  own: 1,
  projectKind: 'film',
  dramaLanguage: 'en-US',
  selectedReferenceWorkIds: [' a ', '', 7],
  storyboardCreative: 'broken',
  coverHistory: [
    { id: 'january', createdAt: '2025-01-01', cover: 'c', prompt: 'p' },
    { id: 'no-prompt', cover: 'c' },
    { id: 'march', createdAt: '2025-03-01', cover: 'c', prompt: 'p' },
  ],
  novelWorkflowStages: [{ id: 'draft', status: 'done' }, { id: 'reference', status: 'x' }, { id: 'x' }],
  projectSkills: [{ id: 's', scope: 'x', source: 'text', enabled: 1, cloudChannel: 'x', family: 'story' }],
  chapterAssistantTemplates: [{ id: 't', group: 'write' }],
}

it('stores exactly the known fields of a project, with defaults', () => {
  const project = normalizeProjectRecord(messy)
  expect(project).toMatchObject({
    title: '未命名作品',
    genre: '未分类',
    wordCount: '待统计',
    projectKind: 'novel',
    dramaLanguage: 'zh-CN',
    selectedReferenceWorkIds: ['a', '7'],
    coverHistory: messy.coverHistory,
  })
  expect(project).not.toHaveProperty('own')
  expect(project).not.toHaveProperty('storyboardCreative')
  expect(normalizeProjectRecord(project)).toStrictEqual(project)
  expect(normalizeCoverWorkbenchHistory([{ cover: 'c' }, 7, { id: 'h' }])).toMatchObject([{ id: 'h', keywords: [] }])
})

it('gives pages a project whose lists are in shape', () => {
  const project = normalizeProjectSummary(messy)
  expect(project).toMatchObject({
    own: 1,
    coverHistory: [{ id: 'march', promptTitle: '未命名提示词' }, { id: 'january' }],
    novelWorkflowStages: ['doing', 'todo', 'todo', 'todo', 'done'].map((status) => ({ status })),
    projectSkills: [{ scope: 'project', category: 'writing', source: '', enabled: true, family: 'story' }],
    chapterAssistantTemplates: [{ label: '未命名模板', group: 'write', requiresSelection: false }],
  })
  expect(project.projectSkills[0]?.stageIds).toHaveLength(5)
  expect(project.projectSkills[0]).not.toHaveProperty('cloudChannel')
  expect(project).not.toHaveProperty('storyboardCreative')
  expect(normalizeProjectSummary(project)).toStrictEqual(project)
})

it.each([
  [new Date(2025, 2, 7, 9, 5, 59).toISOString(), '2025-03-07 09:05'],
  ['刚刚', '未记录'],
  ['上周 3', '上周 3'],
])('shows the last edit %s', (stored, shown) => {
  expect(formatProjectEditedAt(stored)).toBe(shown)
})

it.each([
  [{ chapters: [{ title: '第 12 集' }] }, 'short-drama'],
  [{ chapters: [{ title: '第十二集', content: '短剧' }] }, 'novel'],
  [{ chapters: [{ title: '第1章 入局', summary: '她接手一家剧本杀店' }] }, 'novel'],
  [{ project: { genre: '微短剧' }, chapters: [{ title: '第1章 入局' }] }, 'short-drama'],
  [{ project: { projectKind: 'novel', genre: '微短剧' } }, 'novel'],
])('infers the kind of %j', (payload, kind) => {
  expect(inferProjectKindFromImportPayload(payload)).toBe(kind)
})

it('a project’s id names one folder, and no member that every object has', () => {
  const ids = ['project-1', 'p_1', '', '..', 'a/b', '-rf', '__proto__', 'constructor', 'toString', 'valueOf', 5]
  expect(ids.filter(isProjectId)).toEqual(['project-1', 'p_1'])
})

it('tells the length of a work in groups of three figures', () => {
  expect([0, 999, 1000, 1_234_567].map(formatProjectWordCount)).toEqual(['0 字', '999 字', '1,000 字', '1,234,567 字'])
})
