import { readFileSync } from 'node:fs'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { aChapter, aCharacter, aKnowledgeDocument, anOutlineItem, aPayload, aProject } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openSeededWorkspace } from '../testing'
import { ensureReadTags } from './54-read-tags'
import { ensurePlanLinks } from './60-plan-links'

const unowned = (id: string, members: Partial<KnowledgeDocument>) =>
  aKnowledgeDocument({ id, projectId: '', sourceType: 'reference-chunk', ...members })

const DOCUMENTS = [
  unowned('fact', { sourceType: 'canon-fact', title: '风格指纹' }),
  unowned('of-one', { metadata: { referenceWorkId: 'w1', page: 3 } }),
  unowned('of-both', { metadata: { sourceTitle: '共用' } }),
  unowned('fingerprint', { title: '风格指纹', metadata: { referenceWorkId: 'w1' } }),
  unowned('video', { sourceType: 'video-analysis' }),
]

test.each([
  ['nothing selected', ['p1', 'p2'], '', { fact: '', 'of-one': 'p2', 'of-both': '', fingerprint: 'p1', video: '' }],
  ['one selected', ['p1', 'p2'], 'p2', { fact: 'p2', 'of-one': 'p2', 'of-both': '', fingerprint: 'p2', video: '' }],
  ['a single project', ['p1'], 'gone', { fact: 'p1', 'of-one': 'p1', 'of-both': 'p1', fingerprint: 'p1', video: '' }],
])('documents without a project find theirs at the next start: %s', async (_, ids, selected, owners) => {
  const projects = ids.map((id) => aProject({ id, selectedReferenceWorkIds: id === 'p2' ? ['w1', 'w2'] : ['w2'] }))
  const referenceWorks = [{ id: 'w1' }, { id: 'w2', title: '共用' }]
  const { store, stored } = await openSeededWorkspace(
    aPayload({}, { projects, referenceWorks, knowledgeDocuments: DOCUMENTS }),
  )
  const db = await store.ensureWorkspaceDb()
  db.prepare('UPDATE app_settings SET selected_project_id = ?').run(selected)

  const { knowledgeDocuments = [] } = await stored()
  const metadataOf = (id: string) => knowledgeDocuments.find((document) => document.id === id)?.metadata
  expect(Object.fromEntries(knowledgeDocuments.map(({ id, projectId }) => [id, projectId]))).toEqual(owners)
  expect(metadataOf('of-one')).toEqual({ referenceWorkId: 'w1', page: 3, projectId: owners['of-one'] })
  expect(metadataOf('of-both')).toMatchObject({ referenceWorkId: 'w2' })
})

test('inline pictures become files once, and what cannot be read stays', async () => {
  const bytes = Buffer.from('ffd8ffe000104a464946', 'hex')
  const inline = `data:image/png;base64,${bytes.toString('base64')}`
  const { store, stored } = await openSeededWorkspace(aPayload({ characters: [aCharacter({ id: 'hero' })] }))
  const db = await store.ensureWorkspaceDb()
  db.prepare("UPDATE characters SET character_images_json = ?, appearance_variants_json = '[{'").run(
    JSON.stringify([inline, 'a.png', 'a.png', 'data:image/png;base64,']),
  )
  db.prepare('UPDATE projects SET cover = ?, cover_history_json = ?').run(
    inline,
    JSON.stringify([{ id: 'h', cover: inline }]),
  )
  db.prepare("INSERT INTO cover_workbench_history (id, cover) VALUES ('w', ?)").run(inline)

  await stored()
  const cell = (query: string) => db.prepare(query).pluck().get()
  const portrait = 'assets/projects/p1/characters/hero/character-1.jpg'
  const cover = 'assets/projects/p1/covers/current.jpg'
  expect(cell('SELECT character_images_json FROM characters')).toBe(
    JSON.stringify([portrait, 'a.png', 'data:image/png;base64,']),
  )
  expect(cell('SELECT appearance_variants_json FROM characters')).toBe('[{')
  expect(cell('SELECT cover FROM projects')).toBe(cover)
  expect(cell('SELECT cover_history_json FROM projects')).toBe(JSON.stringify([{ id: 'h', cover }]))
  expect(cell('SELECT cover FROM cover_workbench_history')).toBe('assets/projects/global/covers/cover-workbench-w.jpg')
  expect(readFileSync(store.assets.assetFilePathFromRelative(portrait))).toEqual(bytes)

  const version = cell('PRAGMA data_version')
  await stored()
  expect(cell('PRAGMA data_version')).toBe(version)
})

test('tags that suggestions took away are forgotten as removals once, and what the author removes later stays so', async () => {
  const characters = [aCharacter({ removedLabels: ['隐忍', '别名：小晚', '角色形态:animal', '飞书·1234abcd'] })]
  const { store, stored } = await openSeededWorkspace(aPayload({ characters }))
  const db = await store.ensureWorkspaceDb()
  const removed = async () => Object.values((await stored()).workspaces)[0]?.characters[0]?.removedLabels
  ensureReadTags(db)
  expect(await removed()).toHaveLength(4)
  db.exec('DELETE FROM schema_repairs')
  ensureReadTags(db)
  expect(await removed()).toEqual(['隐忍', '别名：小晚'])
})

test('chapters are tied to the plan once, and one that is cut from it later stays so', async () => {
  const outlineItems = ['夜渡', '渡口', '来信', '尾声'].map((name, at) =>
    anOutlineItem({ id: `i${at + 1}`, title: `第${at + 1}章：${name}`, summary: '计划' }),
  )
  const chapters = [
    aChapter({ id: 'told', title: '第1章：夜渡', summary: '她逃走了', content: '<p>她逃走了。</p>' }),
    aChapter({ id: 'numbered', title: '第2章：旧信', content: '<p>信</p>' }),
    aChapter({ id: 'named', title: '第3章：来信' }),
    aChapter({ id: 'spare', title: '第2章：新章节' }),
    aChapter({ id: 'blank', title: '第4章：新章节' }),
    aChapter({ id: 'unplanned', title: '番外', summary: '她回来了', content: '<p>她回来了。</p>' }),
  ]
  const { store, stored } = await openSeededWorkspace(aPayload({ chapters, outlineItems }))
  const db = await store.ensureWorkspaceDb()
  const ties = async () =>
    Object.values((await stored()).workspaces)[0]?.chapters.map((chapter) => [
      chapter.outlineItemId,
      chapter.summarySource ?? '',
    ])
  expect(await ties()).toEqual(Array(6).fill(['', '']))
  db.exec('DELETE FROM schema_repairs')
  ensurePlanLinks(db)
  expect(await ties()).toEqual([
    ['i1', sourceMarkOf('她逃走了。')],
    ['i2', ''],
    ['i3', ''],
    ['', ''],
    ['i4', ''],
    ['', sourceMarkOf('她回来了。')],
  ])
  db.exec("UPDATE chapters SET outline_item_id = ''")
  ensurePlanLinks(db)
  expect((await ties())?.map(([tie]) => tie)).toEqual(['', '', '', '', '', ''])
})
