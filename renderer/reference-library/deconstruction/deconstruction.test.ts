import { acceptLongTextJob, forgetLongTextJobs, selectedJobId } from '@renderer/long-text-decomposition/client'
import { aJob } from '@renderer/long-text-decomposition/testing'
import { payerChanges } from '@renderer/store/account-resets'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { filterRefusal } from '@shared/ai/refusal'
import type { AnswerOf, PlatformApi } from '@shared/channels'
import { PAYER_CHANGED } from '@shared/cloud/scope'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { buildReferenceAssetLibraries } from '@shared/knowledge/asset-library'
import { buildKnowledgeCenterState } from '@shared/knowledge/center'
import { extractContractMetadata } from '@shared/knowledge/contract-metadata'
import { normalizeKnowledgeDocuments } from '@shared/knowledge/documents'
import { withLatestStyle } from '@shared/knowledge/lent-documents'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import type { KnowledgeDocumentDraft } from '@shared/knowledge/types'
import type { LongTextCommand, LongTextStartInput } from '@shared/long-text-decomposition/commands'
import { asRecord } from '@shared/values'
import { expect, onTestFinished, test, vi } from 'vitest'
import { activeReferenceOperationId, referenceOperations, stopReferenceOperation } from '../operations'
import { handleAiDeepAnalyze } from './full-book'
import type { RunMessages } from './messages'
import { handlePlotDeconstruct } from './plot'
import { handleStyleFingerprintExtract } from './style-fingerprint'

const book = (chapters: number) =>
  Array.from({ length: chapters }, (_, at) => `第${at + 1}章\n第${at + 1}天。`).join('\n')

async function open(members: Partial<PlatformApi>, metadata = {}) {
  const library = libraryOf(1, 1)
  library.referenceWorks = normalizeReferenceWorks([{ id: 'w', title: '官船', fileName: '官船.txt', metadata }])
  const { store } = await startStore(library, {
    readReferenceNovelText: async () => ({ success: true, content: book(2) }),
    ...members,
  })
  const toasts: string[] = []
  const show = (text: string) => {
    toasts.push(text)
    return { destroy() {} }
  }
  const questions: string[] = []
  const confirm = async ({ content }: { content: string }) => questions.push(content) > 1
  const messages: RunMessages = { info: show, success: show, error: show, loading: show }
  const asset = () => {
    const views = buildKnowledgeCenterState(store.knowledgeDocuments).documents
    return buildReferenceAssetLibraries(store.referenceWorks, views)[0]!
  }
  const ids = () =>
    Object.fromEntries(store.knowledgeDocuments.map(({ title, id }) => [title.split('｜').slice(1).join(' '), id]))
  return { store, toasts, messages, confirm, questions, asset, ids }
}

const meta = (producedKnowledgeDocuments?: KnowledgeDocumentDraft[]) => ({
  ...normalizeAiRun({ id: 'run' }),
  producedKnowledgeDocuments,
})

test('a run goes on from the nodes of one that failed, which keep their ids and belong to the project of the start', async () => {
  const asked: unknown[] = []
  const failing = new Set([2])
  const opened = await open({
    async generateAi({ context }) {
      asked.push(context.nodeLabel)
      opened.store.selectProject('p2')
      if (failing.has(asked.length)) return { success: false, error: '余额不足' }
      return { success: true, result: { nodeText: ` 情节${asked.length} ` }, meta: meta() }
    },
  })
  const { store, toasts, messages, confirm, questions, asset, ids } = opened
  const first = handlePlotDeconstruct(asset(), messages, confirm)
  await handlePlotDeconstruct(asset(), messages, confirm)
  await first
  expect(toasts).toEqual(['《官船》拆情节正在进行中。', '余额不足'])
  expect(store.knowledgeDocuments).toMatchObject([
    { title: '《官船》｜逐章情节｜第001章', content: '情节1', projectId: 'p1' },
  ])
  expect(store.referenceWorks[0]!.metadata).not.toHaveProperty('plotDeconstructedAt')
  const before = ids()

  await handlePlotDeconstruct(asset(), messages, confirm)
  expect(asked.splice(0)).toEqual(['第001章', '第002章', '第002章', '第001-002章'])
  expect(store.knowledgeDocuments[3]!.content).toBe('1. 第001章\n情节1\n\n2. 第002章\n情节3')
  failing.clear()
  await handlePlotDeconstruct(asset(), messages, confirm)
  expect([asked, questions]).toEqual([[], [expect.stringContaining('再次计费（3 次 AI 调用）')]])
  await handlePlotDeconstruct(asset(), messages, confirm)
  expect(asked).toEqual(['第001章', '第002章', '第001-002章'])
  expect(ids()).toMatchObject(before)
  expect(Object.keys(ids())).toEqual([
    '逐章情节 第001章',
    '逐章情节 第002章',
    '十章情节 第001-002章',
    '逐章情节索引',
    '十章情节索引',
  ])
  expect(store.knowledgeDocuments[3]!.content).toBe('1. 第001章\n情节1\n\n2. 第002章\n情节2')
  expect([...referenceOperations.value.values()].at(-1)).toMatchObject({
    status: 'success',
    detail: '已完成拆情节，生成/更新 5 个情节文档。',
  })
  expect(store.referenceWorks[0]!.metadata).toMatchObject({ importedOnly: false })

  asked.length = questions.length = 0
  store.removeKnowledgeDocuments([ids()['逐章情节 第002章']!])
  await handlePlotDeconstruct(asset(), messages, confirm)
  expect([asked, questions]).toEqual([['第002章'], []])
})

test.each<[AnswerOf<'generateAi'>, string]>([
  [{ success: false, error: '模型拒绝了这次请求：抱歉，我无法处理这段内容。' }, '模型拒绝了 1 个情节块：第001章。'],
  [
    { success: true, result: { nodeText: '半', refusal: filterRefusal() }, meta: meta() },
    '模型拒绝了 1 个情节块：第001章。',
  ],
  [
    { success: false, error: '与模型的连接在回答途中断开（terminated），请检查网络后重试。' },
    '没有做完 1 个情节块：第001章。',
  ],
])('a chapter that ends with %j holds up no other, and the next run asks for that one alone', async (failure, told) => {
  const asked: unknown[] = []
  let fails = true
  const { store, toasts, messages, confirm, asset } = await open({
    async generateAi({ context }) {
      asked.push(context.nodeLabel)
      if (fails && context.nodeLabel === '第001章') return failure
      return { success: true, result: { nodeText: '情节' }, meta: meta() }
    },
  })
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const first = handlePlotDeconstruct(asset(), messages, confirm)
  await vi.advanceTimersByTimeAsync(20_000)
  await first
  expect(asked.splice(0)).toEqual(['第001章', '第002章', '第001-002章'])
  expect(toasts).toEqual([expect.stringContaining(told)])
  expect(store.knowledgeDocuments.map(({ content }) => content)).toContain('1. 第002章\n情节')

  fails = false
  await handlePlotDeconstruct(asset(), messages, confirm)
  expect(asked).toEqual(['第001章'])
  expect(store.knowledgeDocuments.map(({ content }) => content)).toContain('1. 第001章\n情节\n\n2. 第002章\n情节')
})

test('the first run over a long book names its number of requests, and one that goes on does not', async () => {
  let orders = 0
  const { messages, confirm, questions, asset } = await open({
    readReferenceNovelText: async () => ({ success: true, content: book(30) }),
    async generateAi() {
      if (++orders === 2) stopReferenceOperation(activeReferenceOperationId.value)
      return { success: true, result: { nodeText: '情节' }, meta: meta() }
    },
  })
  await handlePlotDeconstruct(asset(), messages, confirm)
  expect([orders, questions]).toEqual([0, [expect.stringContaining('33 次 AI 调用')]])
  await handlePlotDeconstruct(asset(), messages, confirm)
  await handlePlotDeconstruct(asset(), messages, confirm)
  expect([orders, questions.length]).toEqual([33, 2])
})

test('a run that is stopped asks for nothing more, and goes on later', async () => {
  const asked: unknown[] = []
  const { toasts, messages, confirm, asset } = await open({
    async generateAi({ context }) {
      asked.push(context.nodeLabel)
      if (asked.length === 1) stopReferenceOperation(activeReferenceOperationId.value)
      return { success: true, result: { nodeText: '情节' }, meta: meta() }
    },
  })
  await handlePlotDeconstruct(asset(), messages, confirm)
  expect([asked, toasts]).toEqual([['第001章'], ['拆情节已停止。拆好的情节都在，再点“拆情节”会接着做。']])
  await handlePlotDeconstruct(asset(), messages, confirm)
  expect(asked).toEqual(['第001章', '第002章', '第001-002章'])
})

test('whoever comes after the account that has begun reads why the run has ended, and who pays for the rest', async () => {
  const { store, toasts, messages, confirm, asset } = await open({
    async generateAi() {
      payerChanges.call()
      return { success: true, result: { nodeText: '情节' }, meta: meta() }
    },
  })
  await handlePlotDeconstruct(asset(), messages, confirm)
  expect([toasts, store.knowledgeDocuments.length]).toEqual([[PAYER_CHANGED], 1])
})

test.each([
  ['一'.repeat(60_001), '没有识别到“第1章”这样的标题，只拆了全文的前 60,000 字。请在原文里加上标题后重新导入。', 1],
  [`第1章\n${'一'.repeat(60_001)}`, '2 个情节块的原文过长，只依据各自的前 60,000 字生成。', 0],
])(
  'what a run leaves out is told, and asked about where that is most of the book (%#)',
  async (content, notice, asks) => {
    let orders = 0
    const { toasts, messages, confirm, questions, asset } = await open({
      readReferenceNovelText: async () => ({ success: true, content }),
      async generateAi() {
        orders++
        return { success: true, result: { nodeText: '情节' }, meta: meta() }
      },
    })
    // The first question is answered with no.
    if (asks) await handlePlotDeconstruct(asset(), messages, confirm)
    expect([orders, questions.length]).toEqual([0, asks])
    await handlePlotDeconstruct(asset(), messages, confirm)
    expect(toasts).toEqual([expect.stringContaining('已完成《官船》拆情节'), notice])
  },
)

test('a text that only the cloud has is fetched first', async () => {
  let isFetched = false
  const attachment = { remoteBookId: 'cloud-1', hasOriginalAttachment: true, originalAttachmentHash: 'hash' }
  const { store, toasts, messages, confirm, asset } = await open(
    {
      readReferenceNovelText: async () =>
        isFetched ? { success: true, content: '雨停了。' } : { success: false, error: '没有原文' },
      async downloadDeconstructionOriginal(request) {
        expect(request).toEqual({ cloudBookId: 'cloud-1', referenceWorkId: 'w', expectedHash: 'hash' })
        isFetched = true
        return { success: true, result: { filePath: '' } }
      },
      generateAi: async () => ({ success: true, result: { nodeText: '' }, meta: meta() }),
    },
    attachment,
  )
  await handlePlotDeconstruct(asset(), messages, confirm)
  expect(toasts).toEqual(['正在获取《官船》的云端原文附件…', 'AI 未返回 全文片段 的情节节点'])
  expect(store.referenceWorks[0]!.metadata).toHaveProperty('originalDownloadedAt')
})

test('a work gets its fingerprint, and a run that saves nothing of use has failed', async () => {
  const drafts: KnowledgeDocumentDraft[][] = [
    [],
    [{ title: '设定', sourceType: 'canon-fact', content: '不属于参考作品' }],
    [{ title: '《官船》｜风格指纹：语言', sourceType: 'reference-style-profile', content: '短句。' }],
  ]
  const { store, toasts, messages, asset } = await open(
    { generateAi: async () => ({ success: true, result: { content: '' }, meta: meta(drafts.shift()) }) },
    { importedOnly: true },
  )
  for (const _ of [...drafts]) await handleStyleFingerprintExtract(asset(), messages, async () => true)
  const advice = 'AI 已返回结果，但没有写入风格指纹知识文档。请切换到支持工具调用的模型后重试。'
  expect(toasts).toEqual([advice, advice, expect.stringContaining('新增 1 篇知识文档')])
  expect(store.knowledgeDocuments).toMatchObject([{ summary: '短句。', metadata: { referenceWorkId: 'w' } }])
  expect(store.referenceWorks[0]!.metadata).toMatchObject({ hasFingerprint: true, importedOnly: true })
  expect(asset()).toMatchObject({ contractStatus: 'fingerprint', canUseAsMainStyle: true })

  // Described again, after a day on which the clock was wrong.
  const [first] = store.knowledgeDocuments
  store.mergeKnowledgeDocuments([{ ...first!, createdAt: '2101-01-01T00:00:00.000Z' }])
  const metadata = { agentRun: 'second' }
  drafts.push([
    { title: '《官船》｜风格指纹：节奏', sourceType: 'reference-style-profile', content: '长句。', metadata },
  ])
  await handleStyleFingerprintExtract(asset(), messages, async () => true)
  expect(withLatestStyle(store.knowledgeDocuments)).toMatchObject([{ summary: '长句。' }])
})

test.each([
  ['a deleted project', { longTextProjectId: 'gone', longTextJobId: 'ltd_old' }, 'p1'],
  ['a job that is gone', { longTextProjectId: 'p2', longTextJobId: 'ltd_old' }, 'p1'],
  ['a job that is there', { longTextProjectId: 'p2', longTextJobId: 'ltd_1' }, undefined],
])('a work that remembers %s', async (_, metadata, startedIn) => {
  onTestFinished(forgetLongTextJobs)
  const job = aJob({ projectId: 'p2' })
  const started: LongTextStartInput[] = []
  const answers: Record<string, (command: LongTextCommand) => unknown> = {
    list: () => ({ items: [job], hasMore: false }),
    get: () => job,
    start(command) {
      if (command.operation === 'start') started.push(command.input)
      return aJob({ id: 'ltd_2' })
    },
  }
  const longTextDecomposition = async (command: LongTextCommand) => ({
    success: true,
    result: answers[command.operation]!(command),
  })
  // A long book without headings, of which nobody has counted the chapters.
  const readReferenceNovelText = async () => ({ success: true, content: '一'.repeat(600_000) })
  const members = { longTextDecomposition, readReferenceNovelText } as Partial<PlatformApi>
  const { store, toasts, messages, confirm, questions, asset } = await open(members, metadata)
  await handleAiDeepAnalyze(asset(), messages, confirm)
  expect([started, questions]).toEqual([[], startedIn ? [expect.stringContaining('105 次 AI 调用')] : []])
  await handleAiDeepAnalyze(asset(), messages, confirm)
  expect(toasts).toEqual([])
  expect(started.map(({ projectId }) => projectId)).toEqual(startedIn ? [startedIn] : [])
  expect(selectedJobId.value).toBe(startedIn ? 'ltd_2' : 'ltd_1')
  expect(store.referenceWorks[0]!.metadata.longTextJobId).toBe(selectedJobId.value)
})

test('a book that another model has read is not read anew unasked', async () => {
  onTestFinished(forgetLongTextJobs)
  const { models } = aJob()
  const read = aJob({
    ...{ goals: ['full-book'], status: 'completed', configuration: { referenceWorkId: 'w' } },
    models: { ...models, reading: { ...models.reading, model: 'first' } },
  })
  const started: string[] = []
  const { store, messages, confirm, questions, asset } = await open({
    readReferenceNovelText: async () => ({ success: true, content: '一'.repeat(600_000) }),
    async longTextDecomposition({ operation }: LongTextCommand) {
      if (operation === 'start') started.push(store.appSettings.model)
      return { success: true, result: read }
    },
  } as Partial<PlatformApi>)
  acceptLongTextJob(read)
  for (const model of ['first', 'second']) {
    store.updateActiveAiProfileModel(model)
    await handleAiDeepAnalyze(asset(), messages, confirm, true)
  }
  expect([started, questions]).toEqual([['first'], [expect.stringContaining('105 次 AI 调用')]])
})

test.each([
  [{ workKind: 'novel-short', contractStatus: 'complete' }, ['contract', 'beat-unit', 'style-profile'], 'partial'],
  [
    { workKind: 'novel-short', contractStatus: 'complete', primaryOutputs: { structureCounts: true } },
    ['contract', 'beat-unit', 'style-profile'],
    'complete',
  ],
  [{ workKind: 'screenplay', contractStatus: 'complete' }, ['rhythm-index'], 'partial'],
  [{ contractStatus: 'legacy' }, [], 'legacy'],
] as [object, string[], string][])('a contract is complete only with its documents (%#)', (metadata, kinds, status) => {
  const documents = normalizeKnowledgeDocuments(
    ['summary', ...kinds].map((kind) => ({ id: kind, title: kind, sourceType: `reference-${kind}`, metadata })),
  )
  const contract = extractContractMetadata(documents)
  expect(contract.contractStatus).toBe(status)
  expect(asRecord(contract.primaryOutputs).beatUnits).toBe(kinds.includes('beat-unit'))
})
