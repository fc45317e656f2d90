import type { AgentToolScope } from '@main/ai/agent/tool-groups'
import { openSeededWorkspace } from '@main/workspace/testing'
import type { ProposedEdit } from '@shared/ai/edits'
import type { AiTaskContext } from '@shared/ai/types'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import {
  aChapter,
  aCharacter,
  aKnowledgeDocument,
  anOutlineItem,
  aParallelDocument,
  aPayload,
  aProject,
  aWorkspace,
} from '@shared/testing/builders'
import { conflictCopyTitle } from '@shared/text/title-marks'
import { expect, it, vi } from 'vitest'
import { startChapterAssistant } from './start'

const BODY = '<p>雨停了。</p><p>船夫拿出青霜剑。</p>'
const DELETED = aChapter({ id: 'copy', title: conflictCopyTitle('第2章'), content: BODY })
const SUMMARY = { summary: '船夫献剑。', summarySource: sourceMarkOf('雨停了。\n船夫拿出青霜剑。') }
const reference = (id: string, projectId: string, metadata: object) =>
  aKnowledgeDocument({
    id,
    projectId,
    title: id,
    content: '剑',
    sourceType: 'reference-summary',
    metadata: { ...metadata },
  })

async function open(
  scope: Partial<AgentToolScope> = {},
  context: AiTaskContext = {},
  assertTeamTextWritable = async () => {},
  content = BODY,
) {
  const workspace = await openSeededWorkspace(
    aPayload(undefined, {
      projects: [aProject({ selectedReferenceWorkIds: ['w1'] }), aProject({ id: 'p2' })],
      workspaces: {
        p1: aWorkspace({
          chapters: [aChapter({ ...SUMMARY, content }), DELETED],
          chapterParallelDocuments: [aParallelDocument({ id: 'd1', content: '<p>镜头1：雨停了。</p>' })],
          characters: [aCharacter({ id: 'r1', role: '主角', description: '青霜剑的主人' })],
        }),
        p2: aWorkspace({ chapters: [aChapter({ id: 'other', content: '<p>青霜剑</p>' })] }),
      },
      referenceWorks: [
        { id: 'w1', title: '选中的书' },
        { id: 'w2', title: '别的书' },
      ],
      knowledgeDocuments: [
        reference('doc-own', 'p1', {}),
        reference('doc-by-id', 'p2', { referenceWorkId: 'w1' }),
        reference('doc-by-title', 'p2', { sourceTitle: '选中的书' }),
        reference('doc-unselected', 'p2', { referenceWorkId: 'w2' }),
        { ...reference('doc-foreign', 'p2', { referenceWorkId: 'w1' }), sourceType: 'canon-fact' },
      ],
    }),
  )
  const { channels, store } = workspace
  const tools = startChapterAssistant({ channels, workspace: store, assertTeamTextWritable }).flatMap((group) =>
    group.createTools({ chapterId: 'c1', projectKind: 'novel', request: { context }, ...scope } as AgentToolScope),
  )
  const call = (name: string, args = {}) =>
    tools.find(({ definition }) => definition.name === name)!.handler(args, { projectId: 'p1' })
  return { ...workspace, call }
}

it('shows only the documents of the project and of the works that it has selected', async () => {
  const { call } = await open()
  for (const [tool, args] of [
    ['read_project_data', {}],
    ['read_project_data', { entity_type: 'knowledge' }],
    ['read_project_data', { entity_type: 'deconstructionLibrary', summary_only: true }],
    ['search_project', { query: '剑' }],
  ] as const) {
    const { content } = await call(tool, args)
    expect(new Set(content.match(/doc-[\w-]+/g))).toEqual(new Set(['doc-own', 'doc-by-id', 'doc-by-title']))
  }
  expect((await call('search_project', { query: '剑' })).content).toContain(
    '[Knowledge: of another work, not of this story] doc-by-id',
  )
  const asked = await call('read_project_data', { entity_type: 'knowledge', entity_id: 'doc-foreign' })
  expect(asked.content).toBe('No knowledge found for doc-foreign.')
  expect(await call('read_chapter', { chapter_id: 'other' })).toEqual({
    content: '章节 not found: other',
    isError: true,
  })
})

it('reads nothing that the author has not ticked', async () => {
  const { call } = await open({}, { enabledContextModules: ['characters', 'deconstructionLibrary'] })
  const index = await call('read_project_data')
  expect(index.content.match(/^## [A-Z][a-z ]+/gim)).toEqual([
    '## Characters ',
    '## Knowledge ',
    '## Deconstruction Library ',
  ])
  expect((await call('search_project', { query: '青霜剑' })).content.match(/entity_id: \w+/g)).toEqual([
    'entity_id: r1',
  ])
  expect((await call('read_chapter')).isError).toBe(true)
})

it('reads a chapter of any length to its end', async () => {
  const text = `${'雨'.repeat(32_000)}刀沉进了江底。`
  const { call } = await open({}, {}, undefined, `<p>${text}</p>`)
  let read = ''
  for (let start: string | undefined = '0'; start; ) {
    const { content } = await call('read_chapter', { start: Number(start) })
    read += /Content:\n(.*)/.exec(content)?.[1]
    start = /start (\d+)\.$/.exec(content)?.[1]
  }
  expect(read).toBe(text)
})

it('finds records and chapters, and lists chapters with their length', async () => {
  const { call } = await open()
  const { content } = await call('search_project', { query: '青霜剑', scope: ['characters', 'chapters'] })
  expect(content.match(/entity_id: \w+/g)).toEqual(['entity_id: r1', 'entity_id: c1'])
  expect((await call('read_project_data')).content).toContain('## Characters (1)\n- [r1] 林晚 (主角)')
  expect((await call('list_chapters')).content).toContain('Total chapters: 1\n1. [c1] 第1章：开篇 (draft, 13 chars)')
})

it.each([
  [BODY, '船夫献剑。'],
  ['<p>船夫沉了船。</p>', '（原计划，正文可能已改）船夫献剑。'],
])('says of a chapter with the text %s: %s', async (content, told) => {
  const { call } = await open({}, {}, undefined, content)
  expect((await call('list_chapters')).content).toContain(` chars) - ${told}`)
  expect((await call('read_chapter', { include_content: false })).content).toContain(`\nSummary: ${told}`)
  expect((await call('search_project', { query: '船夫', scope: ['chapters'] })).content).toContain(told)
})

it('tells in how many chapters a thing stands, and shows the last of them', async () => {
  const { call, store } = await open()
  const chapters = Array.from({ length: 60 }, (_, at) =>
    aChapter({
      id: `c${at}`,
      title: `夜航${at}`,
      content: at < 57 ? '<p>云深收好玉佩。</p>' : '<p>雨停在院子里。</p>',
    }),
  )
  const characters = [aCharacter({ id: 'r1', name: '楚云深', tags: [{ label: '别名：阿深' }] })]
  const workspace = aWorkspace({ chapters: [...chapters, aChapter({ id: 'twelfth', title: '第十二章' })], characters })
  const material = { project: aProject(), workspace, coldWordCounts: {}, knowledgeDocuments: [] }
  vi.spyOn(store, 'readProject').mockResolvedValue(material)
  const search = async (query: string) => (await call('search_project', { query, max_results: 4 })).content
  const idsOf = (answer: string) => answer.match(/(?<=entity_id: )\w+/g)

  const answer = await search('玉佩最后一次出现是在哪里')
  expect(answer).toContain(
    'Found 57 result(s). The best 4 are listed. 57 chapters tell of it: first "夜航0", last "夜航56".',
  )
  expect(idsOf(answer)).toEqual(['c0', 'c1', 'c2', 'c56'])
  expect(idsOf(await search('阿深'))).toEqual(['r1', 'c0', 'c1', 'c56'])
  expect(idsOf(await search('第12章'))?.[0]).toBe('twelfth')
})

it.each([
  ['the open chapter', 'c1500', 1500],
  ['its end, when no chapter is open', '', 3000],
])('lists of a long novel what lies around %s', async (_, chapterId, near) => {
  const { call, store } = await open({ chapterId })
  const numbers = Array.from({ length: 3000 }, (_, index) => index + 1)
  const summary = '林晚连夜过江，在船上认出了当年的账房。'.repeat(6)
  vi.spyOn(store, 'readProject').mockResolvedValue({
    project: aProject(),
    workspace: aWorkspace({
      chapters: numbers.map((n) => aChapter({ id: `c${n}`, title: `第${n}章`, outlineItemId: `o${n}` })),
      outlineItems: numbers.map((n) => anOutlineItem({ id: `o${n}`, title: `第${n}章`, summary })),
    }),
    coldWordCounts: {},
    knowledgeDocuments: [],
  })
  for (const [tool, args, total, row] of [
    ['list_chapters', {}, 'Total chapters: 3000', `${near}. [c${near}] 第${near}章 (draft, 0 chars) - ${summary}`],
    ['read_project_data', {}, '## Outline (3000)', `- [o${near}] 第${near}章`],
    ['read_project_data', { entity_type: 'outline' }, '## Outline (3000)', `### [o${near}] 第${near}章`],
  ] as const) {
    const { content } = await call(tool, args)
    expect(content.split('\n')).toEqual(expect.arrayContaining([total, row]))
    expect(content.length).toBeLessThan(30_000)
  }
})

it('says which chapter tells an item of the plan under another name', async () => {
  const { call, store } = await open()
  const workspace = aWorkspace({
    chapters: [aChapter({ title: '第2章：遗嘱', outlineItemId: 'o1' })],
    outlineItems: [
      anOutlineItem({ id: 'o1', title: '第1章：遗嘱' }),
      anOutlineItem({ id: 'o2', title: '第2章：验尸' }),
    ],
  })
  const material = { project: aProject(), workspace, coldWordCounts: {}, knowledgeDocuments: [] }
  vi.spyOn(store, 'readProject').mockResolvedValue(material)
  expect((await call('read_project_data')).content).toContain(
    '- [o1] 第1章：遗嘱 (正文中是“第2章：遗嘱”)\n- [o2] 第2章：验尸',
  )
})

it('builds each proposal on the last good one, and commits one only once and never to nothing', async () => {
  const proposals: ProposedEdit[] = []
  const { call, channels, stored } = await open({ onEditProposed: (edit) => proposals.push(edit) })
  for (const search of ['雨', '没有的字', '船夫'])
    await call('edit_chapter', { operation: 'replace', search, content: '新' })
  expect(proposals.map(({ oldContent }) => oldContent)).toEqual([BODY, BODY])

  const commit = (change = {}) => channels.invoke('commitChapterEdit', { projectId: 'p1', ...proposals[1]!, ...change })
  expect(await commit({ newContent: '<p></p>' })).toMatchObject({ error: '拒绝清空已有剧本正文：c1' })
  expect(await commit()).toMatchObject({ success: true })
  expect(await commit()).toMatchObject({ error: expect.stringContaining('正文已在提案生成后发生变化') })
  expect((await stored()).workspaces.p1).toMatchObject({
    chapters: [{ content: '<p>新停了。</p><p>新拿出青霜剑。</p>' }, DELETED],
    chapterVersions: [{ content: BODY }],
  })
})

it('changes words that stand only in an edit that waits for the author', async () => {
  const waiting = {
    proposalId: 'w',
    documentId: '',
    oldContent: BODY,
    newContent: BODY.replace('雨停了。', '雪停了。'),
  }
  const shot = { proposalId: 'd', documentId: 'd1', oldContent: '', newContent: '<p>镜头2：船头。</p>' }
  const onEditProposed = vi.fn()
  const context = { activeDocumentId: 'd1', waitingEdits: [waiting, shot] }
  const { call } = await open({ onEditProposed }, context)
  for (const search of ['船夫', '雪停了。', '镜头2：船头。'])
    await call('edit_chapter', { operation: 'replace', search, content: '风停了。' })
  const first = BODY.replace('船夫', '风停了。')
  expect(onEditProposed.mock.calls).toMatchObject([
    [{ formerIds: [], newContent: first }],
    [{ formerIds: ['w'], oldContent: BODY, newContent: first.replace('雨停了。', '风停了。') }],
    [{ formerIds: ['d'], documentId: 'd1', newContent: '<p>镜头1：雨停了。</p><p>风停了。</p>' }],
  ])
})

it('goes on from what its author sees: an emptied chapter is blank, and waiting edits can be changed together', async () => {
  const waitingEdits = ['甲。', '乙。', '丙。'].map((line) => {
    return { proposalId: line, documentId: '', oldContent: '', newContent: `<p>${line}</p>` }
  })
  const onEditProposed = vi.fn()
  const { call } = await open({ onEditProposed }, { isEmptied: true, waitingEdits })
  expect((await call('read_chapter')).content).not.toContain('雨')
  await call('edit_chapter', { operation: 'replace', search: '乙。\n丙。', content: '丁。' })
  const proposal = { formerIds: ['乙。', '丙。'], oldContent: '', newContent: '<p>丁。</p>' }
  expect(onEditProposed.mock.lastCall?.[0]).toMatchObject(proposal)
})

it('proposes nothing to those who may not accept it', async () => {
  const onEditProposed = vi.fn()
  const refuse = () => Promise.reject(new Error('仅项目经理或组长可编辑'))
  const { call } = await open({ onEditProposed }, {}, refuse)
  const answer = await call('edit_chapter', { operation: 'append', content: '完' })
  expect(answer).toEqual({ isError: true, content: expect.stringMatching(/仅项目经理.*your reply/s) })
  expect(onEditProposed).not.toHaveBeenCalled()
})

it('changes only the text that an edit is meant for', async () => {
  const proposals: ProposedEdit[] = []
  const context = { activeDocumentId: 'd1' }
  const { call, store } = await open({ onEditProposed: (edit) => proposals.push(edit) }, context)
  const { project, workspace, ...material } = (await store.readProject('p1'))!
  const chapters = [...workspace.chapters, aChapter({ id: 'c3', title: '第3章：渡口' })]
  vi.spyOn(store, 'readProject').mockResolvedValue({ project, workspace: { ...workspace, chapters }, ...material })

  const append = { operation: 'append', content: '她睁开了眼。' }
  for (const chapter_id of ['c3', '第三章']) {
    const answer = await call('edit_chapter', { ...append, chapter_id })
    expect(answer).toEqual({ isError: true, content: expect.stringContaining('《第3章：渡口》没有打开') })
  }
  expect(proposals).toEqual([])

  const replace = { operation: 'replace', search: '雨停了。', content: '雨没有停。' }
  for (const edit of [append, { ...append, in_document: true }, replace, { ...replace, in_document: false }])
    await call('edit_chapter', { ...edit, chapter_id: '第1章' })
  expect(proposals.map(({ documentId }) => documentId)).toEqual(['', 'd1', 'd1', ''])
})

it.each(['novel', 'short-drama'] as const)('the edits of a %s follow the selection', async (projectKind) => {
  const body = (...lines: string[]) => lines.map((line) => `<p>${line}</p>`).join('')
  const proposals: ProposedEdit[] = []
  const { call, store } = await open(
    { projectKind, onEditProposed: (edit) => proposals.push(edit) },
    {
      selectedText: '灯灭了。\n没人说话。',
      textAroundSelection: { prefixText: '灯灭了。\n没人说话。\n雨停。\n', suffixText: '\n灯灭了。\n没人说话。' },
    },
  )
  // The author has gone on writing since.
  const pair = ['灯灭了。', '没人说话。']
  await store.replaceChapterBody('p1', 'c1', () => body(...pair, '雨一直没有停。', ...pair, ...pair))
  for (const [search, content] of [
    ['灯灭了。', '风吹灭了船头的灯。'],
    ['没人说话。', '船夫叹气。'],
    ['雨一直没有停。', '雨停了。'],
  ])
    await call('edit_chapter', { operation: 'replace', search, content })
  expect(proposals.at(-1)?.newContent).toBe(body(...pair, '雨停了。', '风吹灭了船头的灯。', '船夫叹气。', ...pair))
})

it.each(['novel', 'short-drama'] as const)('renames nobody else in a %s', async (projectKind) => {
  const onEditProposed = vi.fn()
  const body = '<p>林晚看着林晚晴。</p><p>“小林晚！”林晚母亲说。</p>'
  const { call, store } = await open({ projectKind, onEditProposed }, {}, undefined, body)
  const held = (await store.readProject('p1'))!
  const characters = ['林晚', '林晚晴', '林晚母亲'].map((name) => aCharacter({ id: name, name }))
  characters[0]!.tags = [{ label: '别名：小林晚' }]
  vi.spyOn(store, 'readProject').mockResolvedValue({ ...held, workspace: { ...held.workspace, characters } })
  const edit = { operation: 'replace', search: '林晚', content: '苏晚', replace_all: true }
  expect((await call('edit_chapter', edit)).content).toMatch(/at 3 places.*: 林晚晴$/)
  expect(onEditProposed.mock.lastCall?.[0].newContent).toBe('<p>苏晚看着林晚晴。</p><p>“小苏晚！”苏晚母亲说。</p>')
})

it('writes at once, with a version, when nobody reviews', async () => {
  const onEditApplied = vi.fn()
  const { call, stored } = await open({ onEditApplied })
  await call('edit_chapter', { operation: 'append', content: '**完**' })
  expect((await stored()).workspaces.p1).toMatchObject({
    chapters: [{ content: `${BODY}<p>完</p>` }, DELETED],
    chapterVersions: [{ id: onEditApplied.mock.calls[0]?.[0].versionId, content: BODY }],
  })
})

it('keeps a conversation in the project of its first save, and reads the older form', async () => {
  const { channels, store } = await open()
  const scope = { kind: 'chapter', chapterId: 'c1' } as const
  for (const projectId of ['p1', 'p2'])
    await channels.invoke('saveSession', { id: 's', projectId, title: projectId, messages: [], scope })
  expect(await channels.invoke('listSessions', 'p1')).toMatchObject({ result: [{ id: 's', title: 'p2', scope }] })

  const outdated = { id: 's', projectId: 'p1', title: '', messages: [], replaces: '2020-01-01T00:00:00.000Z' }
  expect(await channels.invoke('saveSession', outdated)).toMatchObject({ code: 'SESSION_OUTDATED' })

  ;(await store.ensureWorkspaceDb()).exec(`UPDATE assistant_sessions SET messages_json = '[{"id":"m"}]'`)
  expect(await channels.invoke('loadSession', 's')).toMatchObject({ result: { messages: [{ id: 'm' }] } })
  await channels.invoke('deleteSession', 's')
  expect(await channels.invoke('loadSession', 's')).toMatchObject({ error: '会话不存在' })
})
