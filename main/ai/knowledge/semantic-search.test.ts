/*
 * Runs segmentation, indexing and search against a seeded workspace database, with `fetch`
 * replaced by a fake provider of vectors. `start` builds that setting for a test and returns
 * helpers that index a chapter, read the stored segments and enrich a task's context. As a vector
 * only marks which topic characters a text names, similarities can be worked out by hand: 1 for
 * the same single topic, 0 for different ones. The last case skips the database and gives the
 * ranking its own vectors.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { openSeededWorkspace } from '@main/workspace/testing'
import { normalizeSettings } from '@shared/ai/settings'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { aChapter, aPayload } from '@shared/testing/builders'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { aTaskRequest } from '../testing'
import { splitForEmbedding } from './segments'
import { selectSegments } from './semantic-ranking'
import { createKnowledge } from './service'

const settings = normalizeSettings({ embeddingModel: 'vectors' }, 'http://127.0.0.1/v1')
/**
 * The default of 60 characters is enough for a chapter, which needs 50, but not for a reference
 * novel, which needs 100.
 */
const about = (topic: string, length = 60) => topic.repeat(length)

/** A text's vector says which of three topics it names. The answer lists the vectors backwards. */
function vectorsOf(input: string[], topics = '剑雪酒'): Response {
  const data = input.map((text, index) => ({
    index,
    embedding: [...topics].map((topic) => Number(text.includes(topic))),
  }))
  // Vectors must be matched to their texts by `index`; pairing them by position would give a
  // passage the topic of another.
  return Response.json({ data: data.reverse() })
}

async function start() {
  // Only these three chapters and the work `w1` exist in `p1`, so rows indexed under `c4` or
  // another work belong to nothing.
  const chapters = ['c1', 'c2', 'c3'].map((id) => aChapter({ id }))
  const { store, channels } = await openSeededWorkspace(
    aPayload({ chapters }, { referenceWorks: normalizeReferenceWorks([{ id: 'w1' }]) }),
  )
  const db = await store.ensureWorkspaceDb()
  const provider = vi.fn(async (input: string[]) => vectorsOf(input))
  // The mock gets just the list of texts from the request body, so a test can answer by their
  // number or content.
  vi.stubGlobal('fetch', (_url: string, { body }: { body: string }) => provider(JSON.parse(body).input))
  onTestFinished(() => void vi.unstubAllGlobals())
  const log = { logPrompt() {}, logSelection() {}, logResponse() {}, logError() {}, logAiStreamLifecycle() {} }
  const knowledge = createKnowledge({ workspace: store, channels, model: { log, aiGenerateTextWithUsage: vi.fn() } })
  return {
    db,
    knowledge,
    provider,
    indexed: () => db.prepare<[], string>('SELECT text_content FROM story_embeddings').pluck().all(),
    async index(chapterIndex: number, text: string, more = {}) {
      const { signal } = new AbortController()
      const draft = {
        settings,
        projectId: 'p1',
        chapterId: `c${chapterIndex}`,
        chapterIndex,
        text,
        context: {},
        onUsage: () => {},
        signal,
      }
      const run = { ...draft, ...more }
      // The search shows only sentences that still stand in the stored chapter, so the body has to
      // be written along with the index.
      db.prepare('UPDATE chapters SET content = ? WHERE project_id = ? AND id = ?').run(
        text,
        run.projectId,
        run.chapterId,
      )
      await knowledge.runSemanticIndexPipeline(run, '本集')
      // Earlier runs in the same test have published events too; the last one belongs to this run.
      return channels
        .events('onChapterPostGenerationIssues')
        .at(-1)
        ?.issues.map(({ message }) => message)
    },
    async enriched(context: AiTaskContext, task: AiTaskKind = 'short-drama-episode-draft') {
      const request = aTaskRequest(task, { context })
      // Enrichment changes the request's context in place, hence the return of `request.context`.
      await knowledge.enrichTaskContextForGeneration(request, settings)
      return request.context
    },
  }
}

// The overlap is 18% of 500, so 90 characters. In the first case those last 90 hold a sentence
// end, and only the 20 characters after it are carried over: 20 + 2 + 300 = 322. In the second
// they hold no later sentence, so all 90 are: 90 + 2 + 300 = 392. The last text is one short of
// the minimum of 30.
it.each([
  ['overlap from a sentence start', `${about('甲', 279)}。${about('乙', 20)}\n\n${about('丙', 300)}`, [300, 322]],
  ['cut a long paragraph between sentences', `${about('甲', 299)}。${about('乙', 299)}！`, [300, 392]],
  ['keep an endless sentence whole', about('甲', 1200), [1200]],
  ['are never mere scraps', about('甲', 29), []],
])('segments %s', (_case, text, lengths) => {
  expect(splitForEmbedding(text, 500).map(({ length }) => length)).toEqual(lengths)
})

describe('the index', () => {
  it('keeps the later of two overlapping runs', async () => {
    const { index, indexed } = await start()
    // Both runs have the same project, type and chapter and so wait in one queue; the second
    // deletes what the first has stored.
    await Promise.all([index(1, about('剑')), index(1, about('雪'))])
    expect(indexed()).toEqual([about('雪')])
  })

  it('forgets a draft that the author has replaced, even while it is being indexed', async () => {
    const { knowledge, index, indexed } = await start()
    await index(1, about('剑'))
    // Not awaited, so that the withdrawal arrives while this run is still under way and could
    // write its rows afterwards.
    const indexing = index(1, about('雪'))
    await knowledge.withdrawChapterState('p1', 'c1')
    await indexing
    expect(indexed()).toEqual([])
  })

  // In the first two cases the embedding call itself fails, which the index swallows, so there is
  // no message. Too few vectors are noticed by their count, and that error is thrown after the old
  // rows have gone.
  it.each([
    ['an error status', () => new Response('busy', { status: 503 }), []],
    ['another dimension', (input: string[]) => vectorsOf(input, '剑'), []],
    [
      'too few vectors',
      (input: string[]) => vectorsOf(input.slice(1)),
      ['本集已生成，但语义索引更新失败，后续分集可能暂时检索不到本集内容。'],
    ],
  ])('drops the former text after %s', async (_case, answer, issues) => {
    const { index, indexed, provider } = await start()
    await index(1, about('剑'))
    provider.mockImplementation(async (input) => answer(input))
    // Two paragraphs of 300 do not fit into 500 together, so two segments are sent and `slice(1)`
    // still answers with one vector.
    expect(await index(1, `${about('雪', 300)}\n\n${about('酒', 300)}`)).toEqual(issues)
    expect(indexed()).toEqual([])
  })

  it('sends nothing without an embedding model, a chapter id or enough text', async () => {
    const { index, provider } = await start()
    expect(await index(1, about('剑'), { settings: { ...settings, embeddingModel: '' } })).toEqual([])
    expect(await index(1, about('剑', 49))).toEqual([])
    // Unlike the two cases above, a missing chapter id is reported to the author.
    expect(await index(1, about('剑'), { chapterId: '' })).toEqual(['本集已生成，但缺少分集 ID，语义索引未更新。'])
    expect(provider).not.toHaveBeenCalled()
  })

  it('keeps the finished batches of a reference novel', async () => {
    const { knowledge, indexed, provider } = await start()
    provider.mockImplementation(async (input) =>
      input.length < 16 ? new Response('busy', { status: 503 }) : vectorsOf(input),
    )
    // Each paragraph has just over 600 characters, so no two share a segment of 800 and the book
    // gives 40. The last batch holds 8, fails, and leaves the 32 before it stored.
    const novel = Array.from({ length: 40 }, (_, index) => `${index}${about('剑', 600)}`).join('\n\n')
    await expect(knowledge.indexReferenceNovel(settings, 'p1', 'w1', novel)).rejects.toThrow(
      'Embedding API error 503: busy',
    )
    expect(indexed()).toHaveLength(32)
  })

  it('takes in many novels one after another', async () => {
    const { knowledge, provider } = await start()
    let [asked, most] = [0, 0]
    provider.mockImplementation(async (input) => {
      most = Math.max(most, ++asked)
      // Without this pause the mock would run to its end in one go, and `most` would be 1 even if
      // requests overlapped.
      await nextTurn()
      asked--
      return vectorsOf(input)
    })
    const index = (workId: string) => knowledge.indexReferenceNovel(settings, 'p1', workId, about('剑', 100))
    await Promise.all(['w1', 'w2', 'w3'].map(index))
    expect([provider.mock.calls.length, most]).toEqual([3, 1])
  })
})

describe('the search', () => {
  // Only the summary fills a query, and it names 剑 alone, so passages about 剑 have similarity 1
  // and those about 酒 have 0.
  const context = {
    projectKind: 'short-drama',
    chapterId: 'c3',
    chapterIndex: 3,
    chapterSummary: '他终于拔出了那一把剑',
  }

  it('finds close passages, but none of this chapter, another project or what was deleted', async () => {
    const { db, knowledge, index, enriched } = await start()
    // Becomes two segments. The second starts with 乙, the sentence carried over from the first,
    // and is the only one that names 剑.
    await index(1, `${about('酒', 400)}。乙\n\n${about('剑', 200)}`)
    await index(2, about('剑', 400))
    // Chapter 3 is the task's own and chapter 4 is not in the workspace; neither may turn up.
    for (const chapter of [3, 4]) await index(chapter, about('剑'))
    await index(2, about('剑'), { projectId: 'p2' })
    for (const work of ['w1', 'deleted']) await knowledge.indexReferenceNovel(settings, 'p1', work, about('剑', 100))
    // Splits only before a list item, since a passage can contain line breaks. The scores are 1 +
    // 0.06 + 0.03 for the neighbour, 1 + 0.03 + 0.03 at distance 2, and a bare 1 for the novel.
    expect(String((await enriched(context)).semanticSegmentsBlock).split(/\n(?=- )/)).toEqual([
      '### 语义检索相关片段',
      `- [chapter_segment / 第2集 / 检索分 1.09] ${about('剑', 320)}`,
      expect.stringMatching(/^- \[chapter_segment \/ 第1集 \/ 检索分 1.06\] 乙\n\n剑/),
      `- [reference_novel / 检索分 1.00] ${about('剑', 100)}`,
    ])
    db.prepare('UPDATE chapters SET title = ? WHERE id = ?').run('第2集（冲突副本）', 'c2')
    expect((await enriched(context)).semanticSegmentsBlock).not.toContain('第2集')
  })

  it('says where a chapter stands now, when others were moved before it', async () => {
    const { db, index, enriched } = await start()
    await index(1, about('剑'))
    // Indexed as chapter 1, it now sorts behind the other two, so its place must come from the
    // present order and not from the stored index.
    db.prepare("UPDATE chapters SET sort_order = 9 WHERE id = 'c1'").run()
    expect((await enriched({ ...context, chapterIndex: 2 })).semanticSegmentsBlock).toContain('第3集')
  })

  it('tells nothing that the author has rewritten since', async () => {
    const { db, index, enriched } = await start()
    const draft = `林晚拔剑，刺中了周远。周远倒在血里，再也没有醒来。${about('剑', 30)}。`
    await index(1, draft)
    await index(2, `${about('剑', 60)}。`)
    const rewrite = db.prepare('UPDATE chapters SET content = ? WHERE id = ?')
    // The first sentence has lost only its comma and counts as standing; the second has a new
    // ending and shrinks to `…`. Nothing of the second chapter's passage is left, so it is not
    // listed at all.
    rewrite.run(`<p>林晚拔剑刺中了周远。</p><p>周远倒在血里，三天后才醒来。${about('剑', 30)}。</p>`, 'c1')
    rewrite.run('<p>她把剑扔进了湖里。</p>', 'c2')
    expect(String((await enriched(context)).semanticSegmentsBlock).split('\n')).toEqual([
      '### 语义检索相关片段',
      expect.stringMatching(new RegExp(`第1集.*\\] 林晚拔剑，刺中了周远。…${about('剑', 30)}。$`)),
    ])
    rewrite.run('', 'c1')
    expect((await enriched(context)).semanticSegmentsBlock).toBeUndefined()
  })

  it("fails quietly, and a page's own blocks go", async () => {
    const { index, enriched, provider } = await start()
    await index(1, about('剑'))
    provider.mockRejectedValue(new Error('offline'))
    const sent = { ...context, projectId: 'p1', storyStateBlock: '旧', semanticSegmentsBlock: '旧' }
    // Both old blocks are gone although the request failed, while a task that gets no enrichment
    // here keeps what it was sent.
    expect(await enriched(sent)).toEqual({ ...context, projectId: 'p1' })
    expect(await enriched(sent, 'story-deep-audit')).toEqual(sent)
  })

  it('prefers variety, caps a source and lets shared words carry a near miss', () => {
    const segment = (text: string, sourceId: string, ...vector: number[]) =>
      ({ text, sourceId, sourceType: 'reference_novel', vector: Float32Array.from(vector) }) as const
    // The floor is 0.76, and shared words allow 0.68. Both near misses have about 0.71, but only
    // the anchored one holds 1 of 4 tokens, the 0.25 required. After `best`, `unlike` is worth
    // about 0.41 and `twin` 0.36, and then source `a` is full.
    const segments = [
      segment('best', 'a', 0.95, 0.31, 0),
      segment('twin', 'a', 0.94, 0.34, 0),
      segment('unlike', 'a', 0.9, -0.43, 0),
      segment('near miss', 'b', 0.71, 0, 0.7),
      segment('near miss, anchored', 'b', 0.71, 0, 0.7),
    ]
    const plan = { queries: [], chapterId: '', anchorTokens: ['anchored', 'one', 'two', 'three'] }
    const selected = selectSegments(segments, plan, [Float32Array.of(1, 0, 0)])
    expect(selected.map(({ text }) => text)).toEqual(['best', 'unlike', 'near miss, anchored'])
  })
})
