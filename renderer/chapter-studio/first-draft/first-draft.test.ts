import { noteWritingLines } from '@renderer/ai/context/rooms'
import { useFirstDraftLock } from '@renderer/ai/locks/first-draft'
import { startStore } from '@renderer/testing/store-fixture'
import { AUDIT_FAILURE_CATEGORY } from '@shared/ai/audit'
import { LINE_DOWN } from '@shared/ai/line-pause'
import type { AiStreamEventBody, AiTaskPayload } from '@shared/ai/types'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterRecord } from '@shared/chapters/types'
import type { AiRunRecord } from '@shared/knowledge/types'
import { normalizeWorkflowDocuments } from '@shared/outline/workflow-documents'
import { normalizeProjectSkills } from '@shared/projects/skills'
import type { ProjectKind } from '@shared/projects/types'
import { aCharacter, anOutlineItem, aPayload, aProject, aVolume } from '@shared/testing/builders'
import { recordList } from '@shared/values'
import { waitFor } from '@tests/waits'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp } from 'vue'
import {
  createDraftForm,
  type DraftConfig,
  type DraftForm,
  findDraftFormProblem,
  keepTypedLength,
  toDraftConfig,
} from './config'
import DraftPreview from './DraftPreview.vue'
import { readMemoLines } from './memo-text'
import { useChapterFirstDraft } from './use-first-draft'

type Reply = AiStreamEventBody | (() => AiStreamEventBody)

function done(content: string, result = {}, meta: Partial<AiRunRecord> = {}): AiStreamEventBody {
  return { type: 'done', content, result, meta: { usedKnowledge: [], ...meta } as AiRunRecord }
}

const MEMO = done('', { memo: { currentTask: '过江', emotionArc: '', payoffs: [], doNotDo: [] } })
const NAMELESS = done('', { audit: { pass: false, wordCount: 2, issues: [] } })
const FAULT = { severity: 'critical', category: 'payoff', ref: '过江', hint: '写出来' }
const FAILED_AUDIT = done('', { audit: { pass: false, wordCount: 2, issues: [FAULT] } })
const PASSED_AUDIT = done('', { audit: { pass: true, qualityStatus: 'pass', wordCount: 2, issues: [] } })
const BUSY: Reply = { type: 'error', error: '上游返回 503' }
const RANGE = { generationMode: 'range', rangeStartEpisode: 1, rangeEndEpisode: 5 } as const

/** A book of the chapters c1, c2 …, and a host that ends each stream with the next reply. */
async function openBook(
  projectKind: ProjectKind,
  members: Partial<ChapterRecord>[],
  replies: Reply[],
  more: Parameters<typeof aPayload>[0] = {},
) {
  const chapters = members.map((each, index) => ({ id: `c${index + 1}`, volumeId: 'v1', summary: '有纲', ...each }))
  const projects = [aProject({ projectKind }), aProject({ id: 'p2' })]
  const requests: AiTaskPayload[] = []
  const { store, host, bridge } = await startStore(
    aPayload({ chapters, ...more }, { projects, selectedProjectId: 'p1' }),
    {
      async startAiStream(request) {
        const streamId = `stream-${requests.push(request)}`
        const reply = replies.shift() ?? { type: 'error', error: 'No reply is left' }
        bridge.emit('onAiStreamEvent', { streamId, ...(typeof reply === 'function' ? reply() : reply) })
        return { success: true, result: { streamId } }
      },
    },
  )
  const draft = useChapterFirstDraft()
  const chapter = { title: '', wordTarget: '' }
  const defaults = { ...toDraftConfig(createDraftForm(aProject(), chapter), aProject(), chapter), targetWordCount: 10 }
  const start = (chapterId: string, config: Partial<DraftConfig> = {}) =>
    draft.start({ projectId: 'p1', chapterId, isShortDrama: projectKind === 'short-drama' }, { ...defaults, ...config })
  let serial = 0
  /** As the host tells of a text that came from the team. */
  function receive(chapterId: string, content: string): void {
    host.chapter('p1', chapterId)!.content = content
    const writtenBodies = { [chapterId]: content.length }
    bridge.emit('onWorkspacePatch', { projectId: 'p1', serial: ++serial, changes: [], writtenBodies })
  }
  return { store, host, draft, requests, start, receive, stored: (id: string) => host.chapter('p1', id)?.content }
}

test('a draft knows the endings of chapters that are not in memory, and finds its chapter from another project, which it leaves open to edits', async () => {
  const chapters = [1, 2, 3, 4, 5, 6].map((n) => ({ title: `第${n}章`, content: `<p>开头${n}</p><p>结尾${n}</p>` }))
  const neverWritten = { title: '第6章：新章节', content: '', summary: '' }
  const locks: boolean[] = []
  function leaveAndAnswer() {
    const locked = useFirstDraftLock()
    locks.push(locked.value)
    book.store.openProject('p2')
    locks.push(locked.value)
    return done('\u3000\u3000新的一段\n\n\u3000\u3000又一段')
  }
  const book = await openBook(
    'novel',
    [...chapters.slice(0, 5), neverWritten, ...chapters.slice(5)],
    [MEMO, leaveAndAnswer],
  )
  await book.store.ensureProjectWorkspace('p2')
  await book.start('c7')

  expect(locks).toEqual([true, false])
  expect(book.requests[1]?.context).toMatchObject({
    chapterIndex: 7,
    chapterMemo: { currentTask: '过江' },
    novelOpenerSummary: { title: '第1章' },
    previousChapterHandoff: { title: '第5章', endingText: '开头5\n结尾5' },
    recentEndingsTrail: [3, 4].map((n) => ({ chapterTitle: `第${n}章`, endingLine: `结尾${n}` })),
  })
  expect(book.stored('c7')).toBe('<p>新的一段</p><p>又一段</p>')
  expect(await book.store.getChapterVersions('c7', 'p1')).toMatchObject([{ content: chapters[5]?.content }])
})

test('a chapter that is written ahead knows which are missing before it', async () => {
  const titles = ['第3章：夜渡', '第8章：决战']
  const book = await openBook(
    'novel',
    titles.map((title) => ({ title, content: '<p>灯亮了。</p>' })),
    [MEMO],
  )
  await book.start('c2').catch(() => undefined)
  expect(book.requests[0]?.context).toMatchObject({
    previousChapterHandoff: { title: titles[0], missing: { first: 4, last: 7 } },
  })
})

test('a draft knows how the chapters before it end, and how its own old text does, however long they are', async () => {
  const long = (end: string) => ({ content: `<p>${'雨'.repeat(20_000)}</p><p>${end}</p>` })
  const book = await openBook(
    'novel',
    [long('灯灭了。'), long('刀沉了。'), long('她上了船。')],
    [MEMO, done('新的一段')],
  )
  await book.start('c3')
  expect(book.requests[1]?.context).toMatchObject({
    relatedChapters: [
      { preview: expect.stringMatching(/灯灭了。$/) },
      // What leads up to the ending that it goes on from.
      { preview: expect.not.stringContaining('刀沉了。') },
    ],
    previousChapterHandoff: { endingText: expect.stringMatching(/刀沉了。$/) },
    chapterContent: expect.stringMatching(/她上了船。$/),
  })
})

test('a draft gets the documents in force in its volume, the people of its plan first, and the skill switches', async () => {
  const volume = (id: string, ...keys: string[]) =>
    aVolume({ id, workflowDocuments: normalizeWorkflowDocuments(keys.map((key) => ({ key, content: id }))) })
  const book = await openBook('novel', [{ volumeId: 'v2', summary: '柳十娘下船' }], [MEMO, done('初稿')], {
    outlineVolumes: [
      volume('v1', 'task_plan', 'novel_setting', 'pending_hooks'),
      volume('v2', 'pending_hooks'),
      volume('v3', 'findings'),
    ],
    characters: ['闻度', '柳十娘'].map((name) => aCharacter({ name })),
  })
  const projectSkills = normalizeProjectSkills([{ id: 'story-long-write', enabled: false }])
  book.store.updateProject('p1', { projectSkills })
  await book.start('c1')

  expect(book.requests[1]?.context).toMatchObject({
    workflowDocuments: [
      { key: 'novel_setting', content: 'v1' },
      { key: 'pending_hooks', content: 'v2' },
    ],
    characters: [{ name: '柳十娘' }, { name: '闻度' }],
    projectSkills: [{ id: 'story-long-write', enabled: false }],
  })
})

const SCRIPT = '1-1 夜 内 面馆\n△ 乙拍出欠条。\n甲（冷着脸）：不是我签的。'
/** The local checks find nothing in it. */
const SOUND = `${SCRIPT}\n乙（冷笑）：我发现了线索，原来是你撒谎。`
const NO_VERDICT = [{ severity: 'critical', category: AUDIT_FAILURE_CATEGORY, ref: '', hint: '缺少 audit 对象' }]

test('what was asked of a chapter is asked again after a failure, of that chapter alone, and not of one that is drafted', async () => {
  const { draft, start } = await openBook(
    'short-drama',
    [{}, {}],
    [{ type: 'error', error: '余额不足' }, done('△夜雨。')],
  )
  const order = { userPrompt: '先不揭示反派的动机' }
  await start('c1', order).catch(() => {})
  draft.closeModal()
  expect(['c1', 'c2'].map(draft.unmetWish)).toEqual([order.userPrompt, ''])
  await start('c1', order)
  draft.closeModal()
  expect(draft.unmetWish('c1')).toBe('')
})

test.each([
  ['a sound script stays', SCRIPT, undefined],
  ['prose is repaired for its local findings alone', '雨停了。', expect.not.arrayContaining(NO_VERDICT)],
])('when the audit of an episode gives no verdict, %s', async (_, text, auditIssues) => {
  const audit = done('', { audit: { pass: false, qualityStatus: 'fail', issues: NO_VERDICT } })
  const book = await openBook('short-drama', [{}], [done(text), audit, done(SCRIPT)])
  await book.start('c1', { enableQualityCheck: true })
  expect(book.requests).toHaveLength(auditIssues ? 3 : 2)
  expect(book.requests[2]?.context.auditIssues).toEqual(auditIssues)
  expect(book.draft.run?.auditResult?.issues).toContainEqual(NO_VERDICT[0])
})

test('no repair is paid for when an audit fails a sound episode and names nothing', async () => {
  const book = await openBook('short-drama', [{}], [done(SOUND), NAMELESS])
  await book.start('c1', { enableQualityCheck: true, targetWordCount: SOUND.length })
  expect(book.requests).toHaveLength(2)
  expect(book.draft.run).toMatchObject({ auditResult: { qualityStatus: 'fail' }, isRepaired: false })
})

test.each([
  ['whole', done('修好的稿子'), '<p>修好的稿子</p>', 'done'],
  ['cut off', done('修了一半', {}, { finishReason: 'length' }), '<p>完整的初稿</p>', 'done'],
  ['a refusal', done('抱歉'), '<p>完整的初稿</p>', 'done'],
  ['blank', done(' '), '<p>完整的初稿</p>', 'failed'],
])('a repair that is %s', async (_, repair, content, outcome) => {
  const book = await openBook('novel', [{ content: '<p>旧稿</p>' }], [MEMO, done('完整的初稿'), FAILED_AUDIT, repair])
  await book.start('c1', { enableQualityCheck: true }).catch(() => undefined)
  expect([book.stored('c1'), book.draft.outcome]).toEqual([content, outcome])
  const kept = (await book.store.getChapterVersions('c1')).map((version) => version.content)
  expect(new Set([...kept, content])).toEqual(new Set(['<p>旧稿</p>', '<p>完整的初稿</p>', content]))
})

test.each<[ProjectKind, Reply[]]>([
  ['novel', [MEMO]],
  ['short-drama', []],
])('a cut audit in a %s gives no verdict, and no repair is paid for', async (kind, before) => {
  const cut = done('', { audit: { pass: false, issues: [] }, truncated: true })
  const book = await openBook(kind, [{}], [...before, done(SCRIPT), cut])
  await book.start('c1', { enableQualityCheck: true })
  expect(book.draft.run).toMatchObject({ auditResult: null, executionLabel: expect.stringContaining('没有得出结论') })
})

test('deep in a long book a draft is told the nearest summaries, but no import note and no stand-in', async () => {
  const chapters = Array.from({ length: 60 }, (_, index) => ({
    title: `第${index + 1}章`,
    volumeId: index < 50 ? 'v0' : 'v1',
    outlineItemId: index < 50 ? 'o0' : 'o1',
    summary: ['有纲', '从《旧稿.txt》导入，约 3,000 字。', '待补充章节摘要'][index % 3],
  }))
  const outlineItems = ['第1-50章：出海', '第51-70章：归航'].map((title, at) =>
    anOutlineItem({ id: `o${at}`, title, summary: '海上三年', volumeId: `v${at}` }),
  )
  const book = await openBook('novel', chapters, [MEMO, done('初稿')], { outlineItems })
  await book.start('c60')
  for (const { context } of book.requests) {
    expect(context).toMatchObject({
      currentOutlineItem: { title: '第51-70章：归航' },
      outlineChapterSplit: { currentPart: 10, totalParts: 20 },
    })
    expect(context.earlierChapterSummaries).toMatchObject(chapters.slice(42, 55).map(({ title }) => ({ title })))
    expect(JSON.stringify(context)).not.toMatch(/导入，约|待补充/)
  }
})

test('on a small line, more is told of the texts that nobody has summed up', async () => {
  noteWritingLines([{ value: 'm', label: '', writing: { protocol: 'chat-completions', contextWindow: 32_000 } }])
  onTestFinished(() => noteWritingLines([]))
  const text = '雨停了。'.repeat(500)
  const summedUp = { summary: '雨停了。', summarySource: sourceMarkOf(text) }
  const chapters = [{ content: `<p>${text}</p>` }, { content: `<p>${text}</p>`, ...summedUp }, {}]
  const book = await openBook('novel', chapters, [MEMO, done('初稿')])
  await book.start('c3')
  const lengths = recordList(book.requests[0]?.context.relatedChapters).map(({ preview }) => String(preview).length)
  expect(lengths[0]).toBeGreaterThan(2 * lengths[1]!)
})

test.each([128_000, 32_000])(
  'of the last chapters of a text from elsewhere, which have no plots, a draft is told more, and passages, on a line of %i',
  async (contextWindow) => {
    noteWritingLines([{ value: 'm', label: '', writing: { protocol: 'chat-completions', contextWindow } }])
    onTestFinished(() => noteWritingLines([]))
    const text = '雨停了。'.repeat(500)
    const chapters = ['', '雨停了。', ''].map((summary) => ({ content: `<p>${text}</p>`, summary }))
    const book = await openBook('novel', [...chapters, { summary: '他出海。' }], [MEMO, done('初稿')])
    await book.start('c4')
    const { relatedChapters, passagesAbout } = book.requests[0]!.context
    const told = recordList(relatedChapters).map(({ preview }) => String(preview).startsWith(text.slice(0, 1200)))
    expect(told).toEqual([true, false, true])
    expect(passagesAbout).toMatchObject({ until: 'c3' })
  },
)

test('what a small line cannot hold of texts without plots is taken from the farthest', async () => {
  noteWritingLines([{ value: 'm', label: '', writing: { protocol: 'chat-completions', contextWindow: 32_000 } }])
  onTestFinished(() => noteWritingLines([]))
  const content = `<p>${'雨停了。'.repeat(900)}</p>`
  const chapters = Array.from({ length: 12 }, (_, at) => ({ content, summary: at < 8 ? '潮'.repeat(400) : '' }))
  const book = await openBook('novel', [...chapters, { summary: '他出海。' }], [MEMO, done('初稿')])
  await book.start('c13')
  const told = recordList(book.requests[0]!.context.relatedChapters).map(({ preview }) => String(preview).length)
  expect(told).toEqual(told.toSorted((a, b) => a - b))
  expect(told[3]).toBeGreaterThan(1.2 * told[0]!)
})

test('on a small line that plots fill, the texts without any take no more room, nor do those of a planned range', async () => {
  noteWritingLines([{ value: 'm', label: '', writing: { protocol: 'chat-completions', contextWindow: 32_000 } }])
  onTestFinished(() => noteWritingLines([]))
  const content = `<p>${'雨停了。'.repeat(900)}</p>`
  const items = (summary: string, title: (at: number) => string) =>
    Array.from({ length: 9 }, (_, at) => anOutlineItem({ id: `i${at}`, volumeId: 'v1', title: title(at), summary }))
  const roomOf = async (chapters: Partial<ChapterRecord>[], outlineItems: ReturnType<typeof items>) => {
    const book = await openBook('novel', [...chapters, { summary: '他出海。' }], [MEMO, done('初稿')], { outlineItems })
    await book.start(`c${chapters.length + 1}`)
    const { relatedChapters } = book.requests[0]!.context
    return recordList(relatedChapters).reduce((sum, { preview }) => sum + String(preview).length, 0)
  }
  const told = Array.from({ length: 9 }, (_, at) => ({ content, outlineItemId: `i${at}` }))
  const untold = Array.from({ length: 4 }, () => ({ content, summary: '' }))
  const ofRange = untold.map((each) => ({ ...each, outlineItemId: 'i0' }))
  expect(
    await roomOf(
      [...told, ...untold],
      items('潮'.repeat(1000), (at) => `第${at + 1}章`),
    ),
  ).toBeLessThan(2500)
  expect(
    await roomOf(
      ofRange,
      items('潮', (at) => `第${at * 10 + 1}-${at * 10 + 10}章`),
    ),
  ).toBeLessThan(2000)
})

test('on a small line a draft is told as many short summaries as on any other', async () => {
  noteWritingLines([{ value: 'm', label: '', writing: { protocol: 'chat-completions', contextWindow: 32_000 } }])
  onTestFinished(() => noteWritingLines([]))
  const chapters = Array.from({ length: 20 }, (_, at) => ({ title: `第${at + 1}章`, summary: '潮'.repeat(50) }))
  const book = await openBook('novel', chapters, [MEMO, done('初稿')])
  await book.start('c20')
  expect(book.requests[0]?.context.earlierChapterSummaries).toHaveLength(15)
})

test('the de-AI text of a script that was rewritten no longer stands for the new one', async () => {
  const members = [{ content: '<p>旧稿</p>', humanizedContent: '旧稿的去 AI 版' }]
  const book = await openBook('short-drama', members, [done('新稿')])
  await book.start('c1')
  expect(book.host.chapter('p1', 'c1')).toMatchObject({ content: '<p>新稿</p>', humanizedContent: '' })
  const kept = (await book.store.getChapterVersions('c1')).map(({ content }) => content)
  expect(kept).toEqual(['<p>旧稿的去 AI 版</p>', '<p>旧稿</p>'])
})

test.each<[string, Reply[], AiStreamEventBody]>([
  ['draft', [MEMO], done('初稿')],
  ['repair', [MEMO, done('完整的初稿'), FAILED_AUDIT], done('修好的稿子')],
])("a teammate's text that arrives before the %s stays, and the author is told", async (_, before, late) => {
  function publishAndAnswer() {
    book.receive('c1', '<p>队友发布的</p>')
    return late
  }
  const book = await openBook('novel', [{ content: '<p>旧稿</p>' }], [...before, publishAndAnswer])
  await expect(book.start('c1', { enableQualityCheck: true })).rejects.toThrow('在“AI 调用记录”里')
  expect(book.stored('c1')).toBe('<p>队友发布的</p>')
})

test('an episode that was renamed while its draft was written has its new title in it, also after the repair', async () => {
  function renameAndAnswer() {
    book.store.updateChapter('c1', { title: '归来' })
    return done('第1集：夜渡\n完整的初稿')
  }
  const replies = [renameAndAnswer, FAILED_AUDIT, done('第1集：夜渡\n修好的稿子')]
  const book = await openBook('short-drama', [{ title: '第1集：夜渡' }], replies)
  await book.start('c1', { enableQualityCheck: true, targetWordCount: 10 })
  expect(await book.store.getChapterVersions('c1')).toMatchObject([{ content: '<p>第1集：归来</p><p>完整的初稿</p>' }])
  expect(book.stored('c1')).toBe('<p>第1集：归来</p><p>修好的稿子</p>')
})

test('a draft whose plot has changed while it was written says so', async () => {
  function retellAndAnswer() {
    book.store.updateChapter('c1', { title: '第2集：夜渡', summary: '第2集：夜渡\n船票是假的' })
    return done(SOUND)
  }
  const episodes = [{ title: '第1集：夜渡', summary: '第1集：夜渡\n她要上船' }]
  const book = await openBook('short-drama', episodes, [retellAndAnswer, done(`${SOUND}。`)])
  await book.start('c1')
  expect(book.draft.run?.executionLabel).toContain('剧情在生成期间改过')
  await book.start('c1')
  expect(book.draft.run?.executionLabel).not.toContain('剧情在生成期间改过')
})

test('a batch leaves out what a teammate has written meanwhile, and goes on', async () => {
  const replies: Reply[] = [
    () => {
      book.receive('c2', '<p>队友写了第二集</p>')
      return done('一')
    },
    () => {
      book.receive('c3', '<p>队友写了第三集</p>')
      return done('三')
    },
    done('四'),
  ]
  const episodes = [1, 2, 3, 4].map((n) => ({ title: `第${n}集` }))
  const book = await openBook('short-drama', episodes, replies)
  await book.start('c1', RANGE)
  expect(book.requests.map(({ context }) => context.chapterId)).toEqual(['c1', 'c3', 'c4'])
  const texts = ['<p>一</p>', '<p>队友写了第二集</p>', '<p>队友写了第三集</p>', '<p>四</p>']
  expect(episodes.map((_, index) => book.stored(`c${index + 1}`))).toEqual(texts)
  expect(book.draft.batch?.overtakenTitles).toEqual(['第3集：开篇'])
  expect(book.draft.progress.text).toBe('批量生成完成，已生成 2/2 集')
})

test('a repair that finds another text in the chapter is shown before its author has it written all the same', async () => {
  const overtaken: Reply = () => {
    book.receive('c1', '<p>队友重写了这一集</p>')
    return done('修好的稿子')
  }
  const book = await openBook('short-drama', [{ title: '第1集' }], [done('初稿'), FAILED_AUDIT, overtaken])
  await expect(book.start('c1', { enableQualityCheck: true })).rejects.toThrow('正文在生成期间有改动')
  const page = document.createElement('div')
  const app = createApp(DraftPreview, { run: book.draft.run! })
  app.mount(page)
  onTestFinished(() => app.unmount())
  expect(page.textContent).toMatch(/^未写入.*修好的稿子$/)
  await book.draft.takeOffer()
  expect(book.stored('c1')).toBe('<p>修好的稿子</p>')
  expect(page.textContent).toBe('已写入正文修好的稿子')
})

test('a batch goes on behind a doubtful episode that its author has taken', async () => {
  const episodes = [1, 2, 3].map((n) => ({ title: `第${n}集` }))
  const book = await openBook('short-drama', episodes, [done('一'), done('请提供本集的集纲。'), done('三')])
  await expect(book.start('c1', RANGE)).rejects.toThrow('没有写入正文')
  await book.draft.takeOffer()
  expect(book.draft.progress.text).toBe('批量生成停在《第2集：开篇》，已完成 2/3 集')
  await book.draft.retry()
  expect(book.requests.map(({ context }) => context.chapterId)).toEqual(['c1', 'c2', 'c3'])
})

test('a batch that is tried again writes the episodes that were ordered, whatever their numbers are by then', async () => {
  const episodes = [1, 2, 3].map((n) => ({ title: `第${n}集` }))
  const book = await openBook('short-drama', episodes, [done('请提供本集的集纲。'), done('二'), done('三')])
  await expect(book.start('c1', { ...RANGE, rangeEndEpisode: 2 })).rejects.toThrow('没有写入正文')
  book.store.deleteChapters(['c1'])
  for (const [at, id] of ['c2', 'c3'].entries()) book.store.updateChapter(id, { title: `第${at + 1}集` })
  await book.draft.retry()
  expect(book.requests.map(({ context }) => context.chapterId)).toEqual(['c1', 'c2'])
})

test('a draft that broke off is begun again from its memo, which holds for what its author has asked', async () => {
  const replies = [MEMO, BUSY, BUSY, MEMO, done('第一稿。')]
  const { draft, requests, start, stored } = await openBook('novel', [{}], replies)
  await expect(start('c1')).rejects.toThrow('503')
  draft.closeModal()
  await expect(start('c1')).rejects.toThrow('503')
  expect(requests[2]?.context.chapterMemo).toMatchObject({ currentTask: '过江' })
  await start('c1', { userPrompt: '少写景' })
  expect(requests.map(({ task }) => task.replace('chapter-', ''))).toEqual([
    'memo',
    'first-draft',
    'first-draft',
    'memo',
    'first-draft',
  ])
  expect(stored('c1')).toBe('<p>第一稿。</p>')
})

const QUESTION = '请提供本章的细纲，我才能开始写作。'

test.each([
  ['a question in place of a draft', done(QUESTION), 'AI 在反问，没有写入正文', QUESTION],
  ['half a draft', { type: 'error', error: '连接中断', content: '雨停了。' }, '连接中断', '雨停了。'],
  ['a draft for a changed chapter', done('雨停了。'), '正文在生成期间有改动，新稿没有写入', '雨停了。'],
] as const)('%s is not written, unless the author takes it', async (what, reply, reason, text) => {
  const there = what.includes('changed') ? '<p>队友改过</p>' : '<p>旧稿</p>'
  const answer = () => {
    if (there !== '<p>旧稿</p>') book.receive('c1', there)
    return reply
  }
  const book = await openBook('novel', [{ content: '<p>旧稿</p>' }], [MEMO, answer])
  await expect(book.start('c1')).rejects.toThrow(reason)
  expect(book.stored('c1')).toBe(there)
  await book.draft.takeOffer()
  expect([book.stored('c1'), book.draft.outcome]).toEqual([`<p>${text}</p>`, 'done'])
  expect((await book.store.getChapterVersions('c1', 'p1'))[0]).toMatchObject({ content: there })
})

test('an episode that is nothing but a preview leaves the old text', async () => {
  const book = await openBook('short-drama', [{ content: '<p>旧稿</p>' }], [done('【下集预告】她回来了')])
  await expect(book.start('c1')).rejects.toThrow('AI 单集剧本生成失败')
  expect(book.stored('c1')).toBe('<p>旧稿</p>')
})

test('a write that the database does not give back fails, and the page shows what is stored', async () => {
  const book = await openBook('novel', [{ content: '<p>旧稿</p>' }], [MEMO, done('初稿')])
  book.host.api.mutateWorkspaceBatch.mockImplementation(async ({ mutations }) => ({
    success: true,
    receipt: { durableSequence: 1, acknowledgedMutationIds: mutations.map(({ mutationId }) => mutationId) },
  }))
  await expect(book.start('c1')).rejects.toThrow('章节已生成，但正式正文写回校验失败，原正文未覆盖。')
  expect(book.store.selectedChapter?.content).toBe('<p>旧稿</p>')
})

test('a batch takes the blank, outlined episodes in turn, each going on from the one before', async () => {
  const members = [{ content: '<p>已有</p>' }, { summary: '暂无' }, {}, {}, {}, {}]
  const episodes = members.map((each) => ({ title: '第1集', ...each }))
  const book = await openBook('short-drama', episodes, [
    done('三', {}, { finishReason: 'content-filter' }),
    done('四'),
    done('五', {}, { finishReason: 'length' }),
  ])
  await book.start('c1', RANGE)

  expect(book.requests.map(({ context }) => context.chapterId)).toEqual(['c3', 'c4', 'c5'])
  expect(book.requests[1]?.context.previousEpisodeHandoff).toMatchObject({ endingText: '三' })
  expect(book.draft.progress).toEqual({ percent: 100, text: '批量生成完成，已生成 3/3 集' })
  expect(Object.keys(book.draft.batch?.cutOffTitles ?? {}).join()).toMatch(/内容审核.*达到上限/)
  await expect(book.start('c1', RANGE)).rejects.toThrow('这个集数范围内没有“有集纲且无正文”的分集。')
})

test.each([
  ['each has its own', null, [700, 1500]],
  ['all have the one that was typed, and keep it', 900, [900, 900]],
])('of the lengths in a batch, %s', async (_, typed, lengths) => {
  const script = done(Array.from({ length: 900 }, (_, at) => String.fromCodePoint(0x4e00 + 7 * at)).join(''))
  const episodes = [700, 1500].map((words, at) => ({ title: `第${at + 1}集`, wordTarget: String(words) }))
  const book = await openBook('short-drama', episodes, [script, script])
  const [project, chapter] = [book.store.projects[0]!, book.store.chapters[0]!]
  const form = { ...createDraftForm(project, chapter), generationMode: 'range' as const, rangeEnd: 2 }
  const config = toDraftConfig({ ...form, targetWordCount: typed }, project, chapter)
  await book.start('c1', config)
  expect(book.requests.map(({ context }) => context.targetWordCount)).toEqual(lengths)
  expect(book.store.chapters.map(({ wordTarget }) => Number(wordTarget))).toEqual(lengths)
})

test('episodes that their author has put in another order are written in it, each with the one before it in view', async () => {
  const episodes = ['第1集', '第3集', '第2集'].map((title) => ({ title }))
  const replies = ['一', '三', '二'].map((text) => done(text))
  const book = await openBook('short-drama', episodes, replies)
  await book.start('c1', RANGE)
  expect(book.requests.map(({ context }) => context)).toMatchObject([
    { chapterId: 'c1' },
    { chapterId: 'c2', previousEpisodeHandoff: { endingText: '一' } },
    { chapterId: 'c3', previousEpisodeHandoff: { endingText: '三' } },
  ])
})

test('the place of an episode whose number is taken does not stand for the episode of that number', async () => {
  const episodes = ['第1集', '第3集', '第4集', '第3集'].map((title) => ({ title }))
  const book = await openBook('short-drama', episodes, [done('四')])
  await book.start('c1', { ...RANGE, rangeStartEpisode: 4 })
  expect(book.requests.map(({ context }) => context.chapterId)).toEqual(['c3'])
})

test.each([
  ['succeeds', done('二'), '批量生成完成，已生成 2/2 集', '<p>二</p>'],
  ['fails', BUSY, '批量生成在《第2集：夜渡》失败，已完成 1/2 集', ''],
  ['is stopped', undefined, '批量生成已停止，已完成 1/2 集', ''],
])('the one retry of an episode %s, whichever episode is open by then', async (_, retry, ending, content) => {
  const replies = [done('一'), BUSY, retry ?? done('不该到这里'), done('不该到这里')]
  const book = await openBook('short-drama', [{ title: '第1集' }, { title: '第2集：夜渡' }], replies)
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const ended = book.start('c1', RANGE).catch(() => undefined)
  await waitFor(() => expect(book.draft.progress.text).toBe('《第2集：夜渡》线路暂时失败，5 秒后重试一次'))

  book.store.selectChapter('c1')
  if (!retry) book.draft.stop()
  await vi.advanceTimersByTimeAsync(6000)
  await ended
  expect(book.draft.progress.text).toBe(ending)
  expect([book.stored('c1'), book.stored('c2')]).toEqual(['<p>一</p>', content])
})

test.each([
  ['reaches nobody', { errorCode: 'ENOTFOUND' }],
  ['takes nothing on', { statusCode: 503 }],
])('a batch waits for a line that %s, and goes on with the same episode', async (_, reason) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const upAt = Date.now() + 300_000
  const diagnostic = { stage: 'model', source: 'network', ...reason } as const
  const offline = { type: 'error', error: '请求失败', meta: { diagnostic } as AiRunRecord } as const
  const replies = Array.from({ length: 5 }, (_, at) => () => (Date.now() < upAt ? offline : done(`第${at}次`)))
  const book = await openBook('short-drama', [{ title: '第1集' }, { title: '第2集' }], replies)
  const ended = book.start('c1', RANGE)
  await waitFor(() => expect(book.draft.progress.text).toBe(`${LINE_DOWN}：请求失败`))
  expect(book.store.runningAiTasks[0]?.description).toBe(`${LINE_DOWN}：请求失败`)
  await vi.advanceTimersByTimeAsync(400_000)
  await ended
  expect(['c1', 'c2'].map(book.stored)).toEqual(['<p>第3次</p>', '<p>第4次</p>'])
})

test('a line that breaks off and then takes nothing on, again and again, grants an episode one retry', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const down = { type: 'error', error: '请求失败', meta: { diagnostic: { statusCode: 503 } } as AiRunRecord } as const
  const night = Array.from({ length: 10 }, () => [BUSY, down]).flat()
  const book = await openBook('short-drama', [{ title: '第1集' }], night)
  const ended = book.start('c1', RANGE).catch((error) => error.message)
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect([await ended, book.requests.length]).toEqual(['上游返回 503', 3])
})

/** Writes and checks one episode, of which one request breaks off and is sent again. */
async function writeOverBusyLine(replies: Reply[]) {
  const book = await openBook('short-drama', [{ title: '第1集' }], replies)
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const ended = book.start('c1', { ...RANGE, enableQualityCheck: true, targetWordCount: SOUND.length })
  await waitFor(() => expect(book.draft.progress.text).toContain('5 秒后重试一次'))
  await vi.advanceTimersByTimeAsync(6000)
  await ended
  return book
}

test('an episode that comes back from its repair unchanged is not repaired', async () => {
  const book = await writeOverBusyLine([done(SOUND), FAILED_AUDIT, BUSY, done(SOUND)])
  expect(book.draft.run).toMatchObject({ isRepaired: false, auditResult: { issues: [FAULT] } })
  expect(book.draft.run?.executionLabel).toContain('已保留修复前的正文')
})

test('an episode whose check broke off is checked again, not written anew', async () => {
  const book = await writeOverBusyLine([done(SOUND), BUSY, PASSED_AUDIT])
  expect(book.requests.map(({ task }) => task)).toEqual([
    'short-drama-episode-draft',
    'short-drama-audit',
    'short-drama-audit',
  ])
  expect(book.draft.run).toMatchObject({ writtenText: SOUND, auditResult: { qualityStatus: 'pass' } })
  expect(await book.store.getChapterVersions('c1')).toEqual([])
})

test('an episode whose repair broke off is repaired after the audit that is paid for', async () => {
  const book = await writeOverBusyLine([done(SOUND), FAILED_AUDIT, BUSY, done(`${SOUND}\n△ 灯灭了。`)])
  expect(book.requests.map(({ task }) => task)).toEqual([
    'short-drama-episode-draft',
    'short-drama-audit',
    'short-drama-repair',
    'short-drama-repair',
  ])
  expect(book.draft.run).toMatchObject({ isRepaired: true, outcome: 'done' })
})

test('a batch names the episodes that failed their check, and those that it leaves out', async () => {
  const replies = [done(SOUND), FAILED_AUDIT, done('抱歉'), done(SOUND), PASSED_AUDIT]
  const unplanned = [3, 4, 5, 6].map((n) => ({ title: `第${n}集：灯`, summary: '' }))
  const episodes = [{ title: '第1集：夜渡' }, { title: '第2集：天亮' }, ...unplanned]
  const book = await openBook('short-drama', episodes, replies)
  await book.start('c1', { ...RANGE, enableQualityCheck: true, targetWordCount: SOUND.length })
  expect(book.draft.batch).toMatchObject({
    completed: 2,
    flawedTitles: ['第1集：夜渡'],
    unplannedNames: '“第3集：灯”至“第5集：灯”',
  })
})

test('a batch opens each episode in the studio, and does not get in the way of an author who does other work', async () => {
  const views: string[] = []
  const progress: unknown[] = []
  function look(text: string) {
    progress.push(book.store.runningAiTasks[0]?.progress)
    views.push(`${book.store.currentView} ${book.store.selectedChapterId}`)
    if (views.length === 1) book.draft.minimized = true
    if (views.length === 2) book.store.setPanel('characters')
    if (views.length === 3) void book.store.openProject('p2')
    return done(text)
  }
  const episodes = [1, 2, 3].map((n) => ({ title: `第${n}集` }))
  const book = await openBook(
    'short-drama',
    episodes,
    ['一', '二', '三'].map((text) => () => look(text)),
  )
  book.store.openChapterStudio('c1')
  await book.start('c1', RANGE)
  expect(views).toEqual(['chapter-studio c1', 'chapter-studio c2', 'workbench c2'])
  expect(book.draft.minimized).toBe(true)
  expect(progress).toEqual([0, 1, 2].map((completed) => ({ completed, total: 3 })))
  const { title } = book.store.projects[0]!
  expect(book.draft.progress.text).toBe(`《${title}》批量生成完成，已生成 3/3 集`)
})

test.each<[Partial<DraftForm>, string]>([
  [{ rangeStart: 2.6 }, ''],
  [{ rangeStart: null }, '请输入有效的起止集数'],
  [{ rangeEnd: 11 }, '起始集数不能大于结束集数'],
  [{ beatPoolIds: ['w2'] }, ''],
  [{ primaryStyleId: 'w1' }, '跨形态资产不能设为主文风，只能作为桥段池参考。'],
])('the form of 第十二集 with %j', (fields, problem) => {
  const form = createDraftForm(aProject({ projectKind: 'short-drama' }), { title: '第十二集', wordTarget: '' })
  expect(findDraftFormProblem({ ...form, generationMode: 'range', ...fields }, () => '形态不同')).toBe(problem)
})

test('a length that was typed for a draft stays with its chapter, and the next one does not take it over', async () => {
  const { store } = await openBook('novel', [{ wordTarget: '3000' }], [])
  keepTypedLength(store, 'c1', 5200)
  store.createChapter()
  expect(store.chapters.map(({ wordTarget }) => wordTarget)).toEqual(['5200', '3000'])
})

test.each([
  ['{"memo":{"currentTask":"说出\\"真名', ['本章任务：说出"真名']],
  ['{"memo":{"payoffs":["还信","亮灯"],"holds":[],"doNo', ['要兑现：还信；亮灯']],
])('a memo is readable while it arrives: %s', (json, lines) => {
  expect(readMemoLines(json).map(({ label, text }) => `${label}：${text}`)).toEqual(lines)
})
