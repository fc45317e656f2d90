// What the review and screenplay tasks make of replies that are not as they should be.
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import type { AiResultOf, TypedTaskKind } from '@shared/ai/tasks/table'
import type { AiTaskContext } from '@shared/ai/types'
import { isChapterReviewSession } from '@shared/review/guards'
import { quotedPassage } from '@shared/review/quotations'
import { isRetryableChapterReviewError } from '@shared/review/retry-policy'
import { describe, expect, test } from 'vitest'
import { screenplayHandlers } from '../screenplay/handlers'
import { reviewHandlers } from './handlers'

const [ACTION, QUESTION, TWICE, LAMP] = [
  '△ 林晚踏上跳板。',
  '船夫（抬眼）：还过江？',
  '林晚（低声）：过。',
  '△ 灯亮了。',
]
const TEXT = ['1-1 夜 外 渡口', ACTION, QUESTION, TWICE, TWICE, LAMP].join('\n')
const EPISODE = { chapterId: 'e1', chapterTitle: '第1集', draftText: TEXT }

/** A second reply is there only for a repair pass. */
async function ask<Kind extends TypedTaskKind>(task: Kind, context: AiTaskContext, ...replies: unknown[]) {
  const texts = replies.map((reply) => (typeof reply === 'string' ? reply : JSON.stringify(reply)))
  const ai = startTestAi([...reviewHandlers, ...screenplayHandlers], texts)
  const answer = await ai.channels.invoke('generateAi', aTaskRequest(task, { context }))
  const error = answer.success ? '' : [answer.error, answer.meta?.diagnostic?.reason].filter(Boolean).join('：')
  return { ...(answer.result as AiResultOf<Kind>), error, prompts: ai.requests.map(({ user }) => user) }
}

function card(sourceText: string, category: string, more: object = {}) {
  const replacementText = `${sourceText}改`
  return { severity: 'warning', category, title: '标题', explanation: '理由', sourceText, replacementText, ...more }
}

function reviewOf(candidates: unknown[], scores = [8, 8, 8, 8, 8]) {
  return { review: { qualityStatus: 'pass', dimensionScores: scores.map((score) => ({ score })), candidates } }
}

const reasons = ({ auditEvents }: { auditEvents: { reason: string }[] }) => auditEvents.map(({ reason }) => reason)

const REPAIR = { crossChapter: { globalFindingId: 'g1', role: 'setup' } }
const GLOBAL_REVIEW = {
  findings: [
    {
      id: 'g1',
      chapterIds: ['e1', 'e2'],
      causalRepair: {
        eventChapterId: 'e2',
        eventChapterTitle: '第2集',
        repairTargets: [{ chapterId: 'e1', chapterTitle: '第1集', role: 'setup', purpose: '埋灯', anchorText: LAMP }],
      },
    },
  ],
}
const DEEP = { ...EPISODE, reviewMode: 'deep', globalReview: GLOBAL_REVIEW }

describe('the channels of an episode', () => {
  test('bad candidates are marked or only tell what is wrong, and the review can still be stored', async () => {
    const candidates = [
      card(QUESTION, '台词', { severity: 'critical', replacementText: `${QUESTION}\n\n△ 无人应声。` }),
      card(TWICE, 'dialogue'),
      card('正文里没有的话', 'wording'),
      card(ACTION.replace('林晚', '**林晚**'), 'Typo', {
        crossChapter: { globalFindingId: 'invented', role: 'setup' },
      }),
      card(LAMP, 'wording', { replacementText: '', deleteSuggestion: true }),
      card('1-1 夜 外 渡口', 'format', { title: '场景头顺序' }),
      card(LAMP, 'wording', { replacementText: '' }),
      card(LAMP, 'wording', { replacementText: '长'.repeat(401) }),
      card(LAMP, 'wording', { kind: 'diagnostic' }),
      card(LAMP, 'continuity'),
      card('', 'dialogue'),
    ]
    const result = await ask('short-drama-review-language', EPISODE, reviewOf(candidates))

    expect(result.prompts).toHaveLength(1)
    expect(result.review.findings).toMatchObject([
      {
        category: 'dialogue',
        kind: 'replace',
        replacementText: `${QUESTION}\n△ 无人应声。`,
        prefixText: `1-1 夜 外 渡口\n${ACTION}\n`,
      },
      { sourceText: TWICE, prefixText: '', suffixText: '' },
      { sourceText: '正文里没有的话' },
      { category: 'typo', title: '标题', sourceText: ACTION, replacementText: `${ACTION}改` },
      { kind: 'replace', replacementText: '' },
      { kind: 'diagnostic', explanation: '理由', sourceText: LAMP, replacementText: '' },
      { kind: 'diagnostic', replacementText: `△ ${'长'.repeat(401)}` },
      { kind: 'diagnostic' },
    ])
    expect(reasons(result)).toEqual(['non-actionable-format', 'invalid-output', 'invalid-output', 'invalid-anchor'])
    expect(result.review.qualityStatus).toBe('fail')
    expect(result.review.dimensionScores.map(({ score }) => score)).toEqual([8, 7, 8, 8, 4])
    const stamps = { sourceContentHash: 'h', lastObservedContentHash: 'h', createdAt: 't', updatedAt: 't' }
    expect(isChapterReviewSession({ ...result.review, ...stamps, projectId: 'p1', chapterId: 'e1' })).toBe(true)
  })

  test.each<[`short-drama-review-${'story' | 'language' | 'filmability'}`, string[], string[]]>([
    ['short-drama-review-story', ['人物动机', '镜头衔接', '结尾'], ['continuity', 'continuity', 'hook']],
    ['short-drama-review-filmability', ['认知边界', '信息释放链'], ['filmable', 'filmable']],
    ['short-drama-review-language', ['信息重复', '错字'], ['dialogue', 'typo']],
  ])('%s keeps cards under categories of the model’s own', async (task, categories, read) => {
    const candidates = categories.map((category) => card(QUESTION, category, { explanation: '' }))
    const { review, auditEvents } = await ask(task, EPISODE, reviewOf(candidates))
    expect(review.findings.map(({ category }) => category)).toEqual(read)
    expect(auditEvents).toEqual([])
  })

  test('a line that stands twice can be mended at either place, once its surroundings name one', async () => {
    const first = card(TWICE, 'dialogue', { prefixText: QUESTION })
    const second = card(TWICE, 'dialogue', { prefixText: TWICE, suffixText: LAMP })
    const result = await ask('short-drama-review-language', EPISODE, reviewOf([first, second]))
    const places = result.review.findings.map((finding) => quotedPassage(TEXT, finding)?.from)
    expect(places).toEqual([TEXT.indexOf(TWICE), TEXT.lastIndexOf(TWICE)])
    const exchange = card(`${QUESTION}\n${TWICE}`, 'dialogue', { replacementText: `${QUESTION}\n林晚（抬头）：过。` })
    const narrowed = await ask('short-drama-review-language', EPISODE, reviewOf([exchange]))
    const [oneLine] = narrowed.review.findings
    expect(oneLine).toMatchObject({ sourceText: TWICE, replacementText: '林晚（抬头）：过。' })
    expect(oneLine && quotedPassage(TEXT, oneLine)?.from).toBe(places[0])
    const unended = card(QUESTION.slice(0, -1), 'dialogue', { replacementText: '船夫（抬眼）：过江。' })
    const ended = await ask('short-drama-review-language', EPISODE, reviewOf([unended]))
    expect(ended.review.findings).toMatchObject([{ sourceText: QUESTION, replacementText: '船夫（抬眼）：过江。' }])
    const film = reviewOf([card(LAMP, 'filmable')])
    const merged = await ask('short-drama-review-filmability', { ...EPISODE, storyReview: result }, film)
    expect(merged.review.findings).toHaveLength(3)
    const unscored = await ask('short-drama-review-filmability', { ...EPISODE, storyReview: result }, reviewOf([], []))
    expect(unscored.review.dimensionScores).toEqual(result.review.dimensionScores)
  })

  test('the blank lines of a script stay out of the cards that quote lines around them', async () => {
    const rewrites = [`${QUESTION}\n△ 风起。\n${LAMP}`, `船夫：过江？\n\n${LAMP}`, `船夫：过江？\n△ 灯灭了。`]
    const candidates = rewrites.map((replacementText) => card(`${QUESTION}\n${LAMP}`, 'dialogue', { replacementText }))
    const episode = { ...EPISODE, draftText: `${QUESTION}\n\n${LAMP}` }
    const { review } = await ask('short-drama-review-language', episode, reviewOf(candidates))
    expect(review.findings.map(({ sourceText, replacementText }) => [sourceText, replacementText])).toEqual([
      [LAMP, `△ 风起。\n${LAMP}`],
      [QUESTION, '船夫：过江？'],
      [`${QUESTION}\n\n${LAMP}`, '船夫：过江？\n\n△ 灯灭了。'],
    ])
  })

  test.each<[TypedTaskKind, string]>([
    ['short-drama-review-story', '无法编译为本地逐集审阅结果'],
    ['short-drama-review-language', '无法编译为本地逐集审阅结果'],
    ['short-drama-review-filmability', '无法编译为本地逐集审阅结果'],
    ['short-drama-review-diagnostic-conversion', '无法编译为本地逐集审阅结果'],
    ['short-drama-review-continuity-ledger', '没有返回可解析的语义证据'],
  ])('%s fails for good on a reply that is no review', async (task, message) => {
    const storyReview = { findings: [], dimensionScores: [] }
    const { error, prompts } = await ask(task, { ...EPISODE, storyReview }, { foo: 1 })
    expect(error).toContain(message)
    expect(prompts).toHaveLength(1)
    expect(isRetryableChapterReviewError(error)).toBe(false)
  })

  test.each<TypedTaskKind>(['short-drama-review-language', 'short-drama-review-continuity-ledger'])(
    '%s says that the model has refused',
    async (task) => {
      const { error, prompts } = await ask(task, EPISODE, '抱歉，我无法处理包含暴力情节的内容。')
      expect(error).toContain('模型拒绝了这次请求：抱歉')
      expect(prompts).toHaveLength(1)
    },
  )

  test('the story channel keeps repairs before its own cards, and reports what it was not given', async () => {
    const many = [...Array(24).fill(card(ACTION, 'hook')), card(ACTION, 'typo'), card(LAMP, 'dialogue', REPAIR)]
    const full = await ask('short-drama-review-story', DEEP, reviewOf(many))
    expect(full.review).toMatchObject({ truncated: true, findings: { length: 24 } })
    expect(full.review.findings[0]).toMatchObject({
      title: '全本逻辑｜标题',
      crossChapter: { purpose: '埋灯', relatedChapterTitles: ['第1集', '第2集'] },
    })
    expect(full.auditEvents).toMatchObject([{ detail: '本集剧情候选超过深度模式 24 条额度。' }])

    const hint = card(ACTION, 'continuity', { severity: 'hint' })
    const lacking = await ask('short-drama-review-story', DEEP, reviewOf([hint], [8, 4, 8, 8, 0]))
    expect(lacking.auditEvents.map(({ title }) => title)).toEqual([
      '跨集责任卡未生成：g1/setup',
      '低评分缺少对应可采纳卡：人物与动机',
    ])
  })

  test('a later channel rewords earlier cards, and adds only what has a free place of its own', async () => {
    const storyReview = await ask('short-drama-review-story', DEEP, reviewOf([card(LAMP, 'hook', REPAIR)]))
    const candidates = [
      card(ACTION, 'hook', { ...REPAIR, replacementText: '别处的改稿' }),
      card(LAMP, 'hook', { ...REPAIR, replacementText: '润色', explanation: '更顺' }),
      card('灯亮', 'wording'),
      card(TWICE, 'dialogue'),
      card('没有', 'dialogue'),
      card(QUESTION, 'dialogue'),
      card(QUESTION, 'dialogue'),
    ]
    const reply = reviewOf(candidates, [1, 1, 1, 1, 6])
    const merged = await ask('short-drama-review-language', { ...DEEP, storyReview }, reply)

    expect(merged.review.findings).toMatchObject([
      { id: storyReview.review.findings[0]?.id, replacementText: '△ 润色', explanation: '理由\n表达复验：更顺' },
      { sourceText: QUESTION },
    ])
    expect(reasons(merged).slice(1)).toEqual(['merged', 'overlap', 'ambiguous-anchor', 'invalid-anchor', 'duplicate'])
    expect(merged.review.dimensionScores.map(({ score }) => score)).toEqual([8, 8, 8, 7, 6])
    expect(merged.review.truncated).toBe(true)
  })
})

describe('the review in one request', () => {
  const crossChapter = { ...REPAIR.crossChapter, eventChapterId: 'e2', eventChapterTitle: '第2集', purpose: '埋灯' }
  const rerun = (old: object = {}) => ({ ...EPISODE, singleFindingRerun: { finding: card(QUESTION, 'dialogue', old) } })
  const redone = (replacementText: string, more = {}) =>
    reviewOf([card(QUESTION, 'dialogue', { replacementText, ...more })])

  test.each<[AiTaskContext, unknown, string]>([
    [EPISODE, { foo: 1 }, '缺少 review 对象'],
    [DEEP, reviewOf([card('没有', 'hook', REPAIR)]), '缺少跨集因果修复 g1/setup'],
    [rerun(), redone('船夫（冷笑）：你来晚了。\n△ 他撑开船。'), ''],
    [rerun(), redone('船夫：你来晚了。'), '单卡重跑'],
    [rerun(), redone(` ${QUESTION}改 `), '单卡重跑'],
    [rerun({ crossChapter }), redone('△ 他摇头。'), '单卡重跑'],
    [rerun({ crossChapter }), redone('△ 他摇头。', REPAIR), ''],
  ])('case %#', async (context, reply, refusal) => {
    const { error, prompts } = await ask('short-drama-review', context, reply, reply)
    expect(error).toContain(refusal)
    expect(prompts).toHaveLength(refusal ? 2 : 1)
  })

  test('a text that is no script fails, whatever the model makes of it', async () => {
    const { review } = await ask('short-drama-review', { draftText: '这是一段小说。' }, reviewOf([]))
    expect(review.qualityStatus).toBe('fail')
  })
})

describe('a range', () => {
  const scopeChapters = [1, 2, 3].map((n) => ({ chapterId: `e${n}`, title: `第${n}集`, content: `原文${n}` }))
  const target = (n: number, role: string, anchorText = `原文${n}`) => ({
    chapterId: `e${n}`,
    role,
    strategy: 'add-step',
    purpose: '补',
    anchorText,
  })
  const planned = (eventEvidence: string, repairTargets: object[]) => ({
    title: 'R017 缺环',
    category: '动机',
    chapterIds: ['e9'],
    causalRepair: { eventChapterId: 'e2', eventEvidence, missingLinks: ['trigger'], repairTargets },
  })
  const entry = (n: number, more = {}) => ({
    chapterId: `e${n}`,
    chapterTitle: `第${n}集`,
    phase: 'setup',
    rewardStrength: 'none',
    entryState: '起',
    endingState: '止',
    intensity: 12,
    evidence: [`原文${n}`],
    ...more,
  })

  test('keeps only what the text bears out, and what belongs to the specialty', async () => {
    const findings = [
      planned('原文2', [
        target(1, 'setup'),
        target(3, 'setup'),
        target(3, 'consequence'),
        target(1, 'trigger', '编的'),
      ]),
      planned('编的', [target(1, 'setup')]),
      { title: '别的专项', category: 'hook', chapterId: 'e1' },
      { title: '自己的说法', category: '主线情绪', severity: 'critical', chapterId: 'e1' },
      { title: '没有分集' },
    ]
    const result = await ask('short-drama-review-character-motivation', { scopeChapters }, { findings })
    const [first, second, ...others] = result.globalReview.findings

    expect(first).toMatchObject({ severity: 'warning', chapterIds: ['e2', 'e1', 'e3'] })
    expect(first?.causalRepair?.repairTargets).toMatchObject([
      { chapterTitle: '第1集', role: 'setup' },
      { chapterTitle: '第3集', role: 'consequence' },
    ])
    expect(second).not.toHaveProperty('causalRepair')
    expect(others).toMatchObject([{ title: '自己的说法', category: 'continuity', severity: 'critical' }])
    expect(result.auditEvents).toMatchObject([
      { title: '没有分集', channel: 'global' },
      { detail: expect.stringContaining('有 1 条问题属于其他专项') },
    ])
  })

  test('episodes named by title, number or range, terms with their labels and quotations with other marks are found', async () => {
    const texts = ['林晚：“过江。”', '船夫：“灯呢？”', '“灯在你手里。”\n沈砚：“是。”']
    const episodes = texts.map((content, index) => ({
      chapterId: `id-${index}`,
      title: `第${index + 1}集 夜渡`,
      content,
    }))
    const causalRepair = {
      eventChapterId: '第三集',
      eventEvidence: '"灯在你手里."\n\n沈砚:"是."',
      missingLinks: ['trigger（为何是此刻）'],
      repairTargets: [{ ...target(1, '前置铺垫', '林晚:「过江。」'), chapterId: 1 }],
    }
    const findings = [{ title: 'R017', chapterIds: ['第2-3集'], evidence: ['船夫: "灯呢?"'], causalRepair }]
    const result = await ask('short-drama-review-character-motivation', { scopeChapters: episodes }, { findings })
    expect(result.globalReview.findings).toMatchObject([
      {
        chapterIds: ['id-1', 'id-2', 'id-0'],
        evidence: [texts[1]],
        causalRepair: { eventEvidence: texts[2], repairTargets: [{ chapterId: 'id-0', anchorText: texts[0] }] },
      },
    ])
  })

  test('the emotion ledger holds true quotations only, and survives a synthesis that sees no text', async () => {
    const emotionRhythmLedger = [entry(1), entry(2, { evidence: ['编的'] }), entry(3, { chapterTitle: '第三集' })]
    const task = 'short-drama-review-pattern-emotion-hook'
    const chunk = await ask(task, { scopeChapters }, { findings: [], emotionRhythmLedger })
    expect(chunk.globalReview.emotionRhythmLedger).toMatchObject([{ chapterId: 'e1', intensity: 10 }])

    const withoutText = scopeChapters.map((chapter) => ({ ...chapter, content: '' }))
    const whole = await ask(task, { scopeChapters: withoutText, chunkReviews: [chunk.globalReview] }, { findings: [] })
    expect(whole.globalReview.emotionRhythmLedger).toEqual(chunk.globalReview.emotionRhythmLedger)
  })

  test.each(['好的', '{"ready":"true"}'])('the warm-up does not ask again after %s', async (reply) => {
    expect(await ask('short-drama-review-cache-warmup', {}, reply)).toMatchObject({
      ready: false,
      prompts: { length: 1 },
    })
  })

  test('a new wording does not need its title', async () => {
    const reply = { suggestion: { replacementText: '```\n林晚（点头）：过江。\n```' } }
    const { suggestion } = await ask('short-drama-review-card-inspiration', { sourceText: TWICE }, reply)
    expect(suggestion.replacementText).toBe('林晚（点头）：过江。')
    expect(Object.values(suggestion)).not.toContain('')
  })

  test('a proposal loses what could not be carried out', async () => {
    const proposal = {
      objective: '目标',
      rationale: '理由',
      newFacts: [{ type: '前史' }, { fact: '甲', type: '秘密' }, ...Array(25).fill({ fact: '乙', type: 'backstory' })],
      changedExistingFacts: [{ before: '同', after: '同' }],
      plannedEdits: [{ chapterId: 'e1' }, { chapterId: 'e9', purpose: '补' }, { chapterId: 'e2', purpose: '补' }],
    }
    expect((await ask('short-drama-review-creative-proposal', { scopeChapters }, { proposal })).proposal).toMatchObject(
      {
        newFacts: [{ fact: '甲', type: 'plot-event' }, ...Array(19).fill({ fact: '乙', type: 'backstory' })],
        changedExistingFacts: [],
        plannedEdits: [{ chapterId: 'e2' }],
      },
    )
  })
})

describe('screenplays', () => {
  test('a new one is written for the people and the outline of the book, as its author wants it', async () => {
    const outlineItems = [{ title: '第4集：码头', summary: '两人对峙。', isCurrent: true }]
    const context = { characters: [{ name: '林晚' }], outlineItems, writingWishes: '不写梦境' }
    const { prompts } = await ask('screenplay-create', context, TEXT)
    expect(prompts[0]).toMatch(/姓名：林晚[\s\S]*【当前】第4集：码头：两人对峙。[\s\S]*写作要求：不写梦境/)
  })

  test('the doctors know the genre, the episode with its place in the plot, and the rules of the world', async () => {
    const context = {
      projectBrief: { genre: '年代家庭' },
      outlineItems: [
        { title: '第6集：茶馆', summary: '票被撕掉一角。' },
        { title: '第7集：查票', summary: '母亲认出缺角。', isCurrent: true },
      ],
      worldviewEntries: [{ title: '茶票', content: '用过就作废。' }],
      characters: [{ name: '沈青禾' }],
      projectConstraints: [{ title: '称呼', content: '她从不说谢谢' }],
    }
    const { prompts } = await ask('screenplay-review', context, REPORT)
    expect(prompts[0]).toMatch(
      /年代家庭[\s\S]*从不说谢谢[\s\S]*票被撕掉一角。[\s\S]*【当前】第7集[\s\S]*茶票：用过就作废/,
    )
    const repair = await ask('screenplay-repair', context, TEXT)
    expect(repair.prompts[0]).toMatch(/沈青禾[\s\S]*从不说谢谢/)
  })

  const REPORT = '## 诊断\n台词偏多，[音效] {雷声} 也多。'
  const closing = (json: object) => `${REPORT}\n\n\`\`\`json\n${JSON.stringify(json)}\n\`\`\``
  const DIALOGUE = { specialty: 'dialogue-diagnostic' }

  test.each<[TypedTaskKind, AiTaskContext, unknown, object]>([
    ['screenplay-create', {}, '[音效] {"雷":1}\n△ 雨。', { draftText: '[音效] {"雷":1}\n△ 雨。' }],
    ['screenplay-create', {}, '△ 屏幕：\n{"状态":"删除"}\n△ 雨。', { draftText: '△ 屏幕：\n{"状态":"删除"}\n△ 雨。' }],
    [
      'screenplay-create',
      {},
      { draftText: '稿', profile: { id: 'x', mode: 'M3', rhythm: 'R4' } },
      { profile: { id: 'screenplay-v2', mode: 'M1', rhythm: 'R4', episodic: true } },
    ],
    ['screenplay-create', {}, { outline: {} }, { error: expect.stringContaining('draftText') }],
    ['screenplay-review', {}, REPORT, { specialty: 'script-doctor', synthesisMarkdown: REPORT }],
    [
      'screenplay-review',
      {},
      closing({ findings: [{ sourceText: '△灯亮了.', priority: 'P0' }] }),
      {
        synthesisMarkdown: REPORT,
        findings: [{ sourceText: LAMP, priority: 'recommended', disagreementLevel: 'low' }],
      },
    ],
    [
      'screenplay-review',
      {},
      closing({ findings: [{ sourceText: '编的' }, { sourceText: LAMP }] }),
      { findings: [{ sourceText: '编的', isUnplaced: true }, { sourceText: LAMP }], prompts: { length: 1 } },
    ],
    [
      'screenplay-review',
      DIALOGUE,
      closing({ findings: [{ sourceText: '编的', replacementText: '改' }] }),
      { ...DIALOGUE, reportMarkdown: REPORT, dimensions: { length: 7 }, findings: [{ replacementText: '改' }] },
    ],
    ['screenplay-review', {}, { dimensions: [{ id: 'subtext', status: 'issue' }] }, DIALOGUE],
    ['screenplay-review', DIALOGUE, { findings: [{ sourceText: QUESTION, replacementText: '改' }] }, DIALOGUE],
    [
      'screenplay-review',
      DIALOGUE,
      { dimensions: Array(7).fill({ id: '声纹', status: '有问题', note: '一个腔调' }), findings: [] },
      { dimensions: Array(7).fill({ status: 'issue', note: '一个腔调' }) },
    ],
    [
      'screenplay-review',
      {},
      closing({ findings: [{ sourceText: LAMP, priority: '必须修改', disagreementLevel: '高' }] }),
      { findings: [{ priority: 'must-fix', disagreementLevel: 'high' }] },
    ],
    ['screenplay-review', DIALOGUE, { foo: 1 }, { error: expect.stringContaining('没有任何内容') }],
    [
      'screenplay-repair',
      {},
      `好的。\n## 【修订后剧本】\n${TEXT}\n△ 灯灭了。\n\n**【修订说明】**\n补了一拍`,
      { revisedText: `${TEXT}\n△ 灯灭了。`, reportMarkdown: '补了一拍', diffMarkdown: '```diff\n+ △ 灯灭了。\n```' },
    ],
  ])('%s, case %#', async (task, context, reply, expected) => {
    expect(await ask(task, { ...context, sourceText: TEXT }, reply, reply)).toMatchObject({ error: '', ...expected })
  })
})
