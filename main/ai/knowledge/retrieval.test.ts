import { AI_TASK_KINDS, type AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { buildAuditReportDocument } from '@shared/knowledge/audit-report'
import { CONSTRAINT_MARK } from '@shared/knowledge/constraints'
import { formatRetrievedKnowledge } from '@shared/knowledge/knowledge-block'
import { buildOpeningDrafts } from '@shared/knowledge/opening-drafts'
import { IMPORT_OVERVIEW, normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import type { KnowledgeDocument, KnowledgeSourceType } from '@shared/knowledge/types'
import { aKnowledgeDocument } from '@shared/testing/builders'
import { wordsOf } from '@shared/text/words'
import { describe, expect, it } from 'vitest'
import { getTaskHandler } from '../tasks/registry'
import { aTaskRequest } from '../testing'
import { createKnowledgeRetrieval, KNOWLEDGE_RETRIEVAL_TASKS } from './retrieval'

const request = (context: AiTaskContext) => aTaskRequest('outline-item', { context })
const referenceWorks = normalizeReferenceWorks([{ id: 'w1', title: '长夜行' }])
const retrieve = (knowledgeDocuments: KnowledgeDocument[], context: AiTaskContext) =>
  createKnowledgeRetrieval(() => ({ referenceWorks, knowledgeDocuments }))(request(context)).usedKnowledge
const ids = (items: Array<{ documentId: string }>) => items.map(({ documentId }) => documentId)

it('finds the words of a mixed text', () => {
  expect(wordsOf('他在医院，用GPT查了2024年的医院记录')).toEqual(
    expect.arrayContaining(['医院', 'gpt', '2024', '记录']),
  )
  expect(wordsOf('的，了 a 医院。医院')).toEqual(['医院'])
})

it('retrieves for exactly the kinds whose prompts show what was retrieved', () => {
  const capabilityPreamble = { system: '', user: '' }
  const input = { context: {}, skills: [], capabilityPreamble, skillsBlock: '', knowledgeBlock: '[knowledge]' }
  const mismatched = AI_TASK_KINDS.filter((task) => {
    try {
      const shown = JSON.stringify(getTaskHandler(task).buildPrompt(input)).includes(input.knowledgeBlock)
      return shown !== KNOWLEDGE_RETRIEVAL_TASKS.has(task)
    } catch {
      // The kind has no handler, or builds no prompt from an empty context.
      return false
    }
  })
  expect(mismatched).toEqual([])
})

describe("a project's documents", () => {
  const query = { userPrompt: '医院' }

  it('rank by where the words stand', () => {
    const documents = [
      aKnowledgeDocument({ id: 'nowhere' }),
      aKnowledgeDocument({ id: 'content', content: '在医院' }),
      aKnowledgeDocument({ id: 'title', title: '医院' }),
      aKnowledgeDocument({ id: 'part of a keyword', keywords: ['市立医院'] }),
      aKnowledgeDocument({ id: 'keyword', keywords: ['医院'], summary: '长'.repeat(321) }),
      aKnowledgeDocument({ id: 'foreign', projectId: 'p2', title: '医院', keywords: ['医院'] }),
      aKnowledgeDocument({ id: 'reference', sourceType: 'reference-chunk', title: '医院', keywords: ['医院'] }),
    ]
    const items = retrieve(documents, query)
    expect(ids(items)).toEqual(['keyword', 'title', 'part of a keyword', 'content'])
    expect(items[0]?.snippet).toBe(`${'长'.repeat(320)}…`)
  })

  it.each([
    ['a canon fact without a match', {}, query, 1],
    ['another kind with a faint match', { sourceType: 'video-analysis', content: '医院' }, query, 0],
    ['another kind with a matching title', { sourceType: 'video-analysis', title: '医院' }, query, 1],
    ['a reference of another book', { sourceType: 'reference-setting-system', title: '医院' }, query, 0],
    [
      'what the book’s own conversation has kept, though it bears that type',
      { sourceType: 'reference-setting-system', title: '医院', metadata: { agentTask: 'global-assistant' } },
      query,
      1,
    ],
    ['a task without words', {}, {}, 0],
    ['a task without a project', { projectId: '' }, { ...query, projectId: '' }, 0],
  ] as const)('%s', (_case, members, context, count) => {
    expect(retrieve([aKnowledgeDocument(members)], context)).toHaveLength(count)
  })

  it('are found by the people of whom they tell, whatever these are called', () => {
    const tellOf = (id: string, summary: string, keywords: string[] = []) =>
      aKnowledgeDocument({ id, sourceType: 'chapter-summary', summary, keywords })
    const knowledgeDocuments = [
      ...Array.from({ length: 5 }, (_, at) => tellOf(`k${at}`, '雨下了一夜。')),
      tellOf('弃徒', '顾长歌是青云宗弃徒。'),
      tellOf('师妹', '阿雪拜入青云宗。'),
      tellOf('船家', '他在渡口等了三年。', ['老艄公']),
    ]
    const cast = [
      { id: 'gu', name: '顾长歌（男主）' },
      { id: 'lin', name: '林照雪', aliases: ['阿雪'] },
    ]
    const find = createKnowledgeRetrieval(
      () => ({ referenceWorks, knowledgeDocuments }),
      () => cast,
    )
    const firstFor = (userPrompt: string) => find(request({ userPrompt })).usedKnowledge[0]?.documentId
    expect(['让顾长歌出场', '长歌推门进来', '照雪呢', '见老艄公'].map(firstFor)).toEqual([
      '弃徒',
      '弃徒',
      '师妹',
      '船家',
    ])
  })

  it('rank by whom the task names, also where the chapter has text that shares its words with every other summary', () => {
    const chapterContent = '夜里下着大雨，院子里没有灯，大家坐在房间里等待消息，心里觉得奇怪。'
    const tellOf = (id: string, summary: string) => aKnowledgeDocument({ id, sourceType: 'chapter-summary', summary })
    const documents = [
      ...Array.from({ length: 9 }, (_, at) => tellOf(`k${at}`, chapterContent)),
      tellOf('虎符', '贺兰时埋下虎符。'),
    ]
    const [first, second] = ids(retrieve(documents, { chapterSummary: '贺兰时回来了。', chapterContent }))
    expect([first, second]).toEqual(['虎符', 'k0'])
  })

  it('leave the constraints to the prompt that has them, and else hold all of them', () => {
    const constraints = Array.from({ length: 7 }, (_, at) =>
      aKnowledgeDocument({ ...CONSTRAINT_MARK, id: `c${at}`, title: `铁律${at}`, content: `不许第${at}次穿越` }),
    )
    const others = Array.from({ length: 4 }, (_, at) => aKnowledgeDocument({ id: `k${at}` }))
    const documents = [...constraints, ...others]
    expect(ids(retrieve(documents, { ...query, knowledgeDocuments: [] }))).toEqual(others.map(({ id }) => id))
    const [told, ...rest] = retrieve(documents, query)
    expect(constraints.every(({ content }) => told?.snippet.includes(content))).toBe(true)
    expect(rest).toHaveLength(4)
  })

  it('bind only where an author may have settled them, and no draft hears of an audit', () => {
    const audit = {
      askedIn: 'panel',
      project: { id: 'p1', genre: '', projectKind: 'novel' },
      chapterCount: 40,
    } as const
    const knowledgeDocuments = [
      buildAuditReportDocument({ ...audit, report: '建议让医院里的唐小曼承认自己已死。' }),
      aKnowledgeDocument({ id: 'filed', content: '医院里的人都是替身', metadata: { agentTask: 'chapter-assistant' } }),
      aKnowledgeDocument({ id: 'setting', content: '医院建于 1931 年' }),
      ...buildOpeningDrafts('p1', [{ title: '人物关系', draftMarkdown: '周屿在医院当内鬼' }]),
    ]
    const find = createKnowledgeRetrieval(() => ({ referenceWorks, knowledgeDocuments }))
    const told = (task: AiTaskKind) =>
      formatRetrievedKnowledge(find(aTaskRequest(task, { context: query })).usedKnowledge).split('助手笔记（')
    const [binding, notes] = told('chapter-first-draft')
    expect(binding).toContain('1931')
    expect(binding).not.toContain('替身')
    expect(notes).toContain('替身')
    expect(notes).not.toContain('唐小曼')
    expect(told('global-assistant')[1]).toContain('唐小曼')
    for (const task of ['chapter-first-draft', 'global-assistant'] as const)
      expect(told(task).join()).not.toContain('周屿')
  })

  it('are read anew once edited', () => {
    let knowledgeDocuments = [aKnowledgeDocument({ id: 'a' }), aKnowledgeDocument({ id: 'b' })]
    const retrieval = createKnowledgeRetrieval(() => ({ referenceWorks, knowledgeDocuments }))
    expect(ids(retrieval(request(query)).usedKnowledge)).toEqual(['a', 'b'])
    knowledgeDocuments = [aKnowledgeDocument({ id: 'a' }), aKnowledgeDocument({ id: 'b', content: '医院' })]
    expect(ids(retrieval(request(query)).usedKnowledge)).toEqual(['b', 'a'])
  })
})

describe('reference works', () => {
  const work = { id: 'w1', title: '长夜行' }
  const ofWork = (id: string, sourceType: KnowledgeSourceType, more: Partial<KnowledgeDocument> = {}) =>
    aKnowledgeDocument({ id, sourceType, content: id, metadata: { referenceWorkId: 'w1' }, ...more })

  it('lend the documents that suit their role', () => {
    const documents = [
      ofWork('by-title', 'reference-emotion-module', { title: '长夜行的情绪', metadata: {} }),
      ofWork('chunk-pass', 'reference-style-profile', {
        metadata: { referenceWorkId: 'w1', deconstructionPass: 'chunk-pass' },
      }),
      ofWork('contract', 'reference-contract', { content: '约'.repeat(2401) }),
      ofWork('fingerprint', 'reference-summary', { keywords: ['作者风格指纹'] }),
      ofWork('rhythm', 'reference-rhythm-index', { projectId: 'p2' }),
      ofWork('other-work', 'reference-style-profile', { metadata: { referenceWorkId: 'w2' } }),
    ]
    const items = retrieve(documents, {
      selectedReferenceWorks: [{ ...work, source: '导入', fileName: 'a.txt' }, work],
    })
    expect(ids(items)).toEqual(['fingerprint+contract:main-style:0', 'contract+rhythm+by-title:beat-pool:1'])
    expect(items[0]).toMatchObject({
      sourceLabel: '主文风参考 · 导入 · a.txt',
      snippet: `【风格指纹】\nfingerprint\n\n【完整契约】\n${'约'.repeat(2400)}…`,
      keywords: ['主文风参考', '长夜行', '风格指纹', '完整契约'],
    })
  })

  it('lend their newest style, whoever asked for it, and the plot at the place of the chapter', () => {
    const fingerprint = (id: string, createdAt: string, projectId: string) =>
      ofWork(id, 'reference-style-profile', { title: '风格指纹', createdAt, projectId })
    const node = (chapterStart: number) =>
      ofWork(`n${chapterStart}`, 'reference-beat-unit', { metadata: { referenceWorkId: 'w1', chapterStart } })
    const documents = [
      fingerprint('old', '2026-01-01T08:00:00Z', 'p1'),
      fingerprint('new-1', '2026-03-01T08:00:00Z', 'p2'),
      fingerprint('new-2', '2026-03-01T08:02:00Z', 'p2'),
      ofWork('emotions', 'reference-emotion-module'),
      ...Array.from({ length: 20 }, (_, at) => node(at + 1)),
    ]
    const items = retrieve(documents, {
      selectedReferenceWorks: [work, work],
      placeInPlan: { chapter: 60, planned: 120 },
    })
    expect(items.map(({ documentId }) => documentId.split(':')[0]?.split('+').toSorted())).toEqual([
      ['new-1', 'new-2'],
      ['emotions', 'n10'],
    ])
  })

  it('take no plot for a style, not even that of their own project', () => {
    const plot = { metadata: { referenceWorkId: 'w1', plotOnly: true } }
    const documents = [
      ofWork('plot-index', 'reference-summary', plot),
      ofWork('fingerprint', 'reference-summary', { keywords: ['风格指纹'], projectId: 'p2' }),
    ]
    expect(ids(retrieve(documents, { selectedReferenceWorks: [work] }))).toEqual(['fingerprint:main-style:0'])
  })

  it.each([
    [
      { analysis: { avoidRules: ['人名', '地名'], overview: '冷峻' } },
      'novel',
      /^风格总述：冷峻\n避免照搬：人名；地名$/,
    ],
    [{ sourceForm: 'prose' }, 'short-drama', /^跨形态参考：这是小说.*\n\n参考资产《长夜行》已被选择/],
    [{ sourceForm: 'prose', referenceRole: 'original' }, 'short-drama', /^参考资产《长夜行》已被选择/],
    [{ sourceForm: 'screenplay' }, 'novel', /^跨形态参考：这是剧本/],
    [{ sourceForm: 'screenplay' }, undefined, /^参考资产/],
    [{ analysis: { overview: IMPORT_OVERVIEW } }, 'novel', /^参考资产/],
  ])('without documents: %j for a %s', (more, projectKind, snippet) => {
    expect(retrieve([], { projectKind, selectedReferenceWorks: [{ ...work, ...more }] })[0]?.snippet).toMatch(snippet)
  })

  it('forbid nothing of the novel that a drama retells', () => {
    const original = { ...work, referenceRole: 'original' }
    const told = formatRetrievedKnowledge(retrieve([], { selectedReferenceWorks: [original, { title: '他山' }] }))
    expect(told).toMatch(/^改编原作（1 条）：.*可以照用.*长夜行.*参考资料（1 条）：.*一律不得照搬.*他山/s)
  })

  it('tell what an adaptation has decided to the drama that was made from it, and to no other work', () => {
    const decided = ofWork('decided', 'reference-summary', {
      metadata: { referenceWorkId: 'w1', adaptationRunId: 'run' },
    })
    const toldTo = (more: object) => ids(retrieve([decided], { selectedReferenceWorks: [{ ...work, ...more }] }))[0]
    const original = { referenceRole: 'original' }
    expect(toldTo({ ...original, adaptationRunId: 'run' })).toBe('decided:original:0')
    expect([toldTo({ ...original, adaptationRunId: 'other' }), toldTo({})].join()).not.toContain('decided')
  })

  it('lend nothing of a work with a like title', () => {
    const metadata = { referenceWorkId: 'w2', sourceTitle: '长夜行之都市仙尊' }
    const other = ofWork('other', 'reference-style-profile', {
      title: '长夜行之都市仙尊',
      content: '别家文风',
      metadata,
    })
    expect(retrieve([other], { selectedReferenceWorks: [work] })[0]?.snippet).not.toContain('别家文风')
  })

  it('are the first four that have a title', () => {
    const selectedReferenceWorks = [{ id: 'untitled' }, ...[...'甲乙丙丁戊'].map((title) => ({ title }))]
    expect(retrieve([], { selectedReferenceWorks }).map(({ title }) => title)).toEqual([...'甲乙丙丁'])
  })
})
