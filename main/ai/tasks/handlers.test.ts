// The writing and outline handlers: what they ask, what they make of a reply, and that each runs offline.
import { startModelClient } from '@main/ai/model/testing'
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import { buildPromptInput } from '@main/skills/prompt-input'
import { AI_TASK_KINDS, type AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { resolveDeterministicReport } from '@shared/short-drama/episode-report'
import { resolveGenreQualityProfile } from '@shared/short-drama/genre-recognition'
import { asRecord, asText } from '@shared/values'
import { describe, expect, test } from 'vitest'
import { outlineHandlers } from './outline/handlers'
import { getTaskHandler } from './registry'
import { writingHandlers } from './writing/handlers'
import { WORN_WORDS } from './writing/prose-craft'

const HANDLERS = [...writingHandlers, ...outlineHandlers]
const DRAMA = { projectKind: 'short-drama' }
const OVERSEAS = { ...DRAMA, dramaMode: 'overseas' }

function inputOf(task: AiTaskKind, context: AiTaskContext = {}) {
  const input = buildPromptInput({ task, context }, [], undefined, getTaskHandler(task))
  return { ...input, skillsBlock: '[skills]', knowledgeBlock: '[knowledge]' }
}

const PASSAGE = {
  chapterContent: '他捏着盐引。他等了很久。',
  selectedText: '他等了很久。',
  outlineItems: [{ title: '第9章', summary: '灯船沉没' }],
  worldviewEntries: [
    { title: '盐引', content: '盐引过期作废' },
    { title: '旧都', content: '在江北' },
  ],
}

describe('prompts', () => {
  test.each<AiTaskKind>([
    ...(['outline-item', 'outline-batch', 'outline-enhance', 'chapter-memo', 'chapter-first-draft'] as const),
    ...(['chapter-assistant', 'story-opening', 'short-drama-opening'] as const),
  ])('of %s hold what the author has forbidden', (task) => {
    const input = inputOf(task, { knowledgeDocuments: [{ title: '禁忌', content: '不得出现枪械' }] })
    expect(getTaskHandler(task).buildPrompt(input).user).toContain('不得出现枪械')
  })

  test.each<AiTaskKind>([
    ...(['chapter-first-draft', 'chapter-repair', 'short-drama-episode-draft', 'short-drama-repair'] as const),
    'short-drama-director-script',
  ])('of %s, whose answer takes the place of a text, ask for it between marks', (task) => {
    expect(getTaskHandler(task).buildPrompt(inputOf(task)).user).toMatch(/<正文>.*<\/正文>/)
  })

  test.each<AiTaskKind>([
    ...(['chapter-first-draft', 'chapter-repair', 'chapter-assistant', 'chapter-summarize', 'story-opening'] as const),
    ...([
      'short-drama-episode-draft',
      'short-drama-repair',
      'short-drama-director-script',
      'short-drama-opening',
    ] as const),
    ...(['outline-item', 'outline-batch', 'outline-chain', 'outline-enhance', 'workflow-documents'] as const),
  ])('of %s leave it to the author in which script he writes', (task) => {
    const { system, user } = getTaskHandler(task).buildPrompt(inputOf(task, DRAMA))
    expect(system + user).toContain('用繁体写')
  })

  test.each<AiTaskKind>([
    ...(['chapter-memo', 'chapter-first-draft', 'chapter-audit', 'chapter-repair', 'chapter-assistant'] as const),
    ...(['outline-item', 'outline-batch', 'outline-enhance', 'short-drama-episode-draft'] as const),
    ...(['short-drama-audit', 'short-drama-repair', 'short-drama-review-story', 'short-drama-review-global'] as const),
  ])('of %s, which ask each text for a hook, ask the end of the story for none', (task) => {
    for (const context of [{}, DRAMA]) {
      const { system, user } = getTaskHandler(task).buildPrompt(inputOf(task, context))
      expect(system + user).toMatch(/讲完时.*(?:不留|没有)钩子/)
    }
  })

  const STYLE = { writingStylePrompt: '第一人称，读者只知道她知道的' }

  test.each<AiTaskKind>([
    ...(['outline-item', 'outline-batch', 'outline-enhance', 'worldview-entry', 'worldview-enhance'] as const),
    ...(['character-card', 'character-enhance', 'relation-enhance', 'project-bootstrap', 'spiral-seed'] as const),
  ])('of %s keep the point of view of the manuscript out of the notes', (task) => {
    expect(getTaskHandler(task).buildPrompt(inputOf(task, STYLE)).user).toMatch(/只知道她知道的\n.*不是正文/)
  })

  const MEMO = { currentTask: '', payoffs: ['夺回账本'], holds: [] }
  const ISSUE = { severity: 'high', category: '节奏', ref: '第三段', hint: '' }

  // The task, its context, what the prompt holds in this order, and what it must not hold.
  test.each<[AiTaskKind, AiTaskContext, string[], string[]]>([
    [
      'outline-item',
      { dramaMode: 'overseas' },
      ['[knowledge]', '[skills]', '预估 xxxx字', '80 到 180'],
      ['台词声线硬约束', '节奏理解规则', '参考资产输入'],
    ],
    [
      'outline-batch',
      DRAMA,
      ['相关角色：暂无完整角色档案', '短剧集纲节奏理解规则：', '约1集', '600 到 900'],
      ['相关组织'],
    ],
    [
      'outline-item',
      { ...DRAMA, characters: [{ name: '林晚', defaultVoiceProfile: { description: '话少而慢' } }] },
      ['角色参考：[{"name":"林晚"}]', '声线：话少而慢'],
      ['未显式填写'],
    ],
    [
      'outline-batch',
      { ...OVERSEAS, selectedReferenceWorks: [{ id: 'r' }] },
      ['参考资产输入：[{"id":"r"}]', '信息差', '450 到 700'],
      ['约1集'],
    ],
    [
      'chapter-memo',
      { previousChapterHandoff: { title: '夜渡', endingText: '灯亮了。' } },
      ['《夜渡》结尾原文', '灯亮了。', '只向前推进一步'],
      [],
    ],
    [
      'chapter-first-draft',
      { previousChapterHandoff: { title: '夜渡', endingText: '灯亮了。', missing: { first: 4, last: 7 } } },
      ['《夜渡》结尾原文', '灯亮了。', '第4-7章还没有写'],
      ['必须从这里自然接续'],
    ],
    ['chapter-memo', { chapterContent: '她没有走。' }, ['以现有正文为界（它将被整章重写）：\n她没有走。'], []],
    [
      'chapter-memo',
      { chapterSummary: '她走了。', chapterContent: '她没有走。' },
      ['当前章节摘要：她走了。'],
      ['本章没有摘要', '她没有走。'],
    ],
    ['chapter-first-draft', {}, [WORN_WORDS], ['最多出现一次']],
    [
      'chapter-first-draft',
      {
        novelOpenerSummary: { title: '一', summary: '她走了' },
        earlierChapterSummaries: [{ title: '一', summary: '她走了' }],
      },
      ['更早的章节概览'],
      ['开篇《一》摘要'],
    ],
    [
      'chapter-first-draft',
      { earlierChapterSummaries: [{ title: '二', summary: '', preview: '她烧了账本。' }, { title: '三' }] },
      ['标题：二\n  摘要：（还没有摘要，这是正文的首尾）她烧了账本。', '标题：三\n  摘要：暂无摘要'],
      [],
    ],
    ['chapter-audit', {}, [WORN_WORDS], []],
    ['outline-chain', {}, ['2 到 4', '当前关联大纲节点：{}', '\n6. '], ['预估 xxxx字', '\n7. ']],
    ['outline-enhance', { mode: 'volume', currentForm: { title: '卷一' } }, ['{"title":"卷一"}'], ['conflict']],
    [
      'chapter-memo',
      { chapterWordTarget: 2000, recentWritingJournals: [null, { title: '一', content: '少写景' }] },
      [
        '相关世界观',
        '相关大纲：\n暂无\n\n近期写作日志（参考前几章的经验）：\n- 一：少写景\n\n',
        '当前章节标题',
        '目标字数：2000',
        '未拆分或暂无前置同纲章节\n\n返回格式：{"memo":{"currentTask":"",',
      ],
      ['[skills]', '[knowledge]'],
    ],
    [
      'chapter-first-draft',
      {
        storyStateBlock: '### 角色当前状态',
        semanticSegmentsBlock: '[segments]',
        chapterMemo: MEMO,
        recentEndingsTrail: [{ chapterTitle: '一', endingLine: '灯灭了。' }, { chapterTitle: '二' }],
        previousChapterHandoff: { title: '三', endingText: '门开了。' },
        userPrompt: '多写对白',
      },
      [
        '### 角色当前状态',
        '[segments]',
        '[knowledge]',
        '当前任务：未指定',
        '该兑现的：\n  - 夺回账本',
        '：\n  - 无',
        '- 《一》: 灯灭了。',
        '门开了。',
        '多写对白',
      ],
      ['《二》', '[skills]'],
    ],
    [
      'short-drama-episode-draft',
      {
        ...DRAMA,
        chapterTitle: '第十二集：重逢',
        nextEpisodeBoundary: { summary: '对质' },
        referenceBeatPoolContext: '[pool]',
      },
      [
        '【格式硬规则：最高优先级】',
        '【分集事实：严格按集纲】',
        '下一集集纲：对质',
        '【角色声线】',
        '【风格指纹：软约束】',
        '场号从 12-1 起',
      ],
      ['[pool]', '[skills]'],
    ],
    [
      'chapter-audit',
      { targetWordCount: 3000, draftText: '正文' },
      ['（本章无写作备忘）\n\n目标字数：3000\n\n## 章节正文\n\n正文\n\n返回审计 JSON。'],
      [],
    ],
    [
      'chapter-audit',
      { chapterMemo: MEMO, projectConstraints: '孤儿' },
      ['当前任务：\n读者期待：未指定', '## 项目约束'],
      ['## 主文风参考'],
    ],
    [
      'chapter-audit',
      { passagesBlock: '林晚的眼睛瞎了。', characters: [{ name: '沈昭', formerNames: ['林晚'] }] },
      ['沈昭的曾用名：林晚（', '\n林晚的眼睛瞎了。'],
      [],
    ],
    [
      'chapter-repair',
      {
        chapterSummary: '林晚退婚',
        passagesBlock: '顾沉舟偷看过信。',
        characters: [
          { name: '沈昭', formerNames: ['林晚'] },
          { name: '顾舟', formerNames: ['顾沉舟'] },
          { name: '孟七', formerNames: ['黑衣人'] },
        ],
      },
      ['当前章节摘要：林晚退婚\n沈昭的曾用名：林晚（', '顾舟的曾用名：顾沉舟（'],
      ['黑衣人'],
    ],
    [
      'chapter-repair',
      { chapterMemo: MEMO, auditIssues: [] },
      ['诊断并修复', '用户反馈的问题：请自动诊断', '[knowledge]', '[skills]'],
      ['本章写作备忘'],
    ],
    [
      'chapter-repair',
      {
        chapterMemo: { ...MEMO, holds: ['父亲还活着'] },
        chapterContent: '她 走了。',
        targetWordCount: 2500,
        auditIssues: [ISSUE],
        projectConstraints: '不得出现枪械',
      },
      [
        '针对性修复',
        '[high] 节奏：第三段\n\n== 本章写作备忘（修复时参考） ==',
        '父亲还活着',
        '2500（程序统计的现有字数是 4）',
        '不得出现枪械',
      ],
      ['用户反馈'],
    ],
    [
      'chapter-assistant',
      { ...PASSAGE, userPrompt: '[改写] 他等了很久' },
      ['盐引过期', '他等了很久。'],
      ['灯船沉没', '旧都'],
    ],
    ['chapter-assistant', { ...PASSAGE, userPrompt: '[改写] 照大纲写得急一点' }, ['旧都', '灯船沉没'], []],
    ['chapter-summarize', {}, ['80 到 150', '“核心事件：”'], ['[skills]']],
    ['chapter-summarize', OVERSEAS, ['台词声线硬约束', '当前挂载的短剧 skill：\n[skills]', '450 到 700'], []],
    ['chapter-scene-plan', { targetWordCount: 2500 }, ['每段约 1250 字', '恰好返回 2 条'], ['\n4. ']],
    ['chapter-scene-plan', { ...DRAMA, targetWordCount: '4501' }, ['恰好返回 4 条', '\n4. '], []],
    ['plot-thread-detect', {}, ['（暂无）'], ['[skills]', '\n5. ']],
    ['plot-thread-detect', { ...DRAMA, existingThreads: ['甲', '乙'] }, ['- 甲\n- 乙', '[skills]', '\n6. '], []],
  ])('%s, case %#', (task, context, inOrder, absent) => {
    const { system, user } = getTaskHandler(task).buildPrompt(inputOf(task, context))
    const prompt = `${system}\n${user}`
    let rest = prompt
    for (const text of inOrder) {
      expect(rest).toContain(text)
      rest = rest.slice(rest.indexOf(text))
    }
    for (const text of [...absent, 'undefined', '[object Object]']) expect(prompt).not.toContain(text)
  })
})

describe('replies', () => {
  const node = (title: string) => ({ title, summary: 's' })
  const issues = (...severities: string[]) => severities.map((severity) => ({ severity, ref: '某段' }))

  function judge(task: AiTaskKind, reply: unknown) {
    const handler = getTaskHandler(task)
    try {
      const result = handler.normalize(typeof reply === 'string' ? reply : JSON.stringify(reply), inputOf(task))
      return handler.validate(result) ? result : 'invalid'
    } catch {
      return 'unreadable'
    }
  }

  test.each<[AiTaskKind, unknown, object]>([
    [
      'outline-item',
      { title: ' ', summary: 's', wordTarget: 1000 },
      { title: '新剧情节点', wordTarget: '1000', conflict: '新的冲突正在酝酿。' },
    ],
    ['outline-batch', { entries: [...'123456'].map(node) }, { entries: [...'12345'].map(node) }],
    ['outline-enhance', { summary: '更好' }, { title: '', conflict: '', summary: '更好' }],
    [
      'chapter-memo',
      {
        currentTask: '夺账本',
        payoffs: '当众对账',
        transitionFunctions: ['甲', '乙'],
        endingChanges: [{ type: '权力变化', change: '掌家' }],
      },
      { memo: { payoffs: ['当众对账'], holds: [], transitionFunctions: '甲；乙', endingChanges: ['权力变化：掌家'] } },
    ],
    [
      'chapter-audit',
      { audit: { pass: 'TRUE ', wordCount: '2980', issues: issues('critical') } },
      { audit: { pass: true, wordCount: 2980 } },
    ],
    ['chapter-audit', { audit: { issues: [...issues('warning', 'warning', 'hint'), {}] } }, { audit: { pass: true } }],
    ['chapter-audit', { issues: issues('warning', 'Warning', '较重') }, { audit: { pass: false, wordCount: 0 } }],
    ['plot-thread-detect', { entries: [] }, { entries: [] }],
    [
      'plot-thread-detect',
      { entries: [{}, { description: '信', tags: ['a', 2, 'c', 'd'] }] },
      { entries: [{ title: '未命名伏笔', tags: ['a', '2', 'c'] }] },
    ],
    ['chapter-scene-plan', { scenes: ['对账', { focus: ' ' }] }, { scenes: [{ focus: '对账' }] }],
    [
      'workflow-documents',
      { task_plan: ' ', progress: ' 三章 ' },
      { task_plan: '# 创作计划\n\n- 待补充。', progress: '三章' },
    ],
    ['chapter-first-draft', '```text\n<System> 叮\n\n雨停了。\n```', { content: '<System> 叮\n\n雨停了。' }],
    ['short-drama-episode-draft', '△ 门开了\n【下集预告】他来了', { content: '△ 门开了' }],
    [
      'short-drama-episode-draft',
      '人物: 林晚\n▲门开了: 没人。\n**林晚** (冷笑) OS: 3:0。\n船夫：走(快)。',
      { content: '人物: 林晚\n△ 门开了: 没人。\n林晚（冷笑）OS：3:0。\n船夫：走(快)。' },
    ],
  ])('%s accepts %j', (task, reply, result) => {
    expect(judge(task, reply)).toMatchObject(result)
  })

  test.each<[AiTaskKind, unknown, string]>([
    ['outline-item', { title: 't', summary: ' ' }, 'invalid'],
    ['outline-item', { title: ['t'], summary: 's' }, 'unreadable'],
    ['outline-batch', node('x'), 'invalid'],
    ['outline-batch', { entries: [node('x'), null] }, 'unreadable'],
    ['outline-chain', { entries: ['文字', { title: 'x' }] }, 'invalid'],
    ['outline-enhance', { wordTarget: 3000 }, 'invalid'],
    ['chapter-memo', { memo: { payoffs: ['x'] } }, 'invalid'],
    ['chapter-audit', { comment: '不错' }, 'unreadable'],
    ['plot-thread-detect', { threads: [] }, 'unreadable'],
    ['workflow-documents', { plan: 'x' }, 'invalid'],
    ['chapter-repair', ' ', 'invalid'],
  ])('%s refuses %j', (task, reply, verdict) => {
    expect(judge(task, reply)).toBe(verdict)
  })

  // Models that lose their way write them until their limit, and the host does nothing else meanwhile.
  test.each([' ', '\n'])('no task is held up by endless %j', (blank) => {
    const reply = `正文。${blank.repeat(200_000)}完`
    for (const kind of AI_TASK_KINDS) expect(judge(kind, reply), kind).toBeDefined()
  })
})

test.each<[AiTaskKind, AiTaskContext, number]>([
  ['chapter-first-draft', { targetWordCount: 3000 }, 4000],
  ['chapter-first-draft', { targetWordCount: 6000 }, 8400],
  ['chapter-assistant', { userPrompt: '从正文停下的地方续写 300 到 500 字。' }, 900],
  ['chapter-assistant', { userPrompt: '续写两千字' }, 2800],
  ['outline-batch', {}, 1200],
  ['outline-batch', DRAMA, 7000],
])('%s with %j has room for what it asks: %i tokens', async (task, context, maxTokens) => {
  const ai = startTestAi(HANDLERS, ['{"entries":[{"summary":"s"}]}'])
  await ai.startStream(aTaskRequest(task, { context }))
  await ai.streamEnd()
  expect(ai.requests[0]?.maxTokens).toBe(maxTokens)
})

test("every task accepts the local cloud's own answer at the first try", async () => {
  const { model, cloud } = await startModelClient()
  const skills = { ...startTestAi([], []).skills, buildPromptInput }

  // The session note alone names no task type.
  const asked = () => cloud.requestsTo(({ taskType, prompt }) => !!taskType || prompt.includes('sessionNote')).length

  async function run(task: AiTaskKind, context: AiTaskContext) {
    const ai = startTestAi(HANDLERS, [], { model, skills })
    const before = asked()
    await ai.startStream(aTaskRequest(task, { context, settings: {} }))
    const end = await ai.streamEnd()
    expect(end, task).toMatchObject({ type: 'done' })
    expect(asked() - before, task).toBe(1)
    return asRecord(asRecord(end).result)
  }

  for (const { name } of HANDLERS) {
    for (const context of [{}, { ...DRAMA, mode: 'volume' }]) {
      expect(JSON.stringify(await run(name, context)), name).toContain('示例')
    }
  }

  const script = asText((await run('short-drama-episode-draft', { ...DRAMA, chapterTitle: '第7集：渡口' })).content)
  expect(script).toContain('\n7-1 夜 外')
  expect(resolveDeterministicReport({}, script, resolveGenreQualityProfile()).qualityStatus).toBe('pass')
})
