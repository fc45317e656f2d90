// The four tasks of the fusion studio: their prompts, what they make of a reply, and that each runs offline.
import { startModelClient } from '@main/ai/model/testing'
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import { buildPromptInput } from '@main/skills/prompt-input'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { buildFusionOutlineBatchContext, buildFusionOutlinePromptContext } from '@shared/fusion/outline-context'
import { placeAdaptationCard } from '@shared/fusion/placement'
import { buildCompactFusionScriptContext } from '@shared/fusion/script-context'
import { episodeEvidenceOf } from '@shared/fusion/source-material'
import { aBoard, aCard } from '@shared/fusion/testing'
import { adaptationScriptLengthWarning } from '@shared/fusion/words'
import { asRecord } from '@shared/values'
import { expect, test, vi } from 'vitest'
import { getTaskHandler } from '../registry'
import { fusionHandlers } from './handlers'

const EPISODE = 'short-drama-fusion-episode'
const BATCH = 'short-drama-fusion-outline-batch'
const SCRIPT = 'short-drama-fusion-script'
const REVERSE = 'short-drama-fusion-reverse'
const NOVEL = { projectKind: 'novel' }

const inputOf = (task: AiTaskKind, context: AiTaskContext) =>
  buildPromptInput({ task, context }, [], undefined, getTaskHandler(task))

function read(task: AiTaskKind, reply: string, context: AiTaskContext = {}): object {
  const handler = getTaskHandler(task)
  const input = inputOf(task, context)
  const result = handler.normalize(reply, input)
  return handler.finalizeWithInput?.(result, input) ?? result
}

// What the prompt holds, in this order.
test.each<[AiTaskKind, AiTaskContext, string[]]>([
  [
    EPISODE,
    { episodeNumber: 7, forbiddenCharacters: ['甲（已合并至乙）'], adaptationToneProfile: { coreTone: '冷峻' } },
    [
      '权威）：null',
      '目标集：第7集',
      '甲（已合并至乙）',
      '本是同一个人',
      '暂无，由本集建立主线。',
      '600-900',
      '对照“全书基调约束”',
      '【集纲】',
    ],
  ],
  [EPISODE, { episodeNumber: 7, neighborEpisodes: [{ episodeNumber: 6 }] }, ['已形成的连续性账本：暂无\n']],
  [BATCH, { previousEpisodes: [{ episodeNumber: 6 }] }, ['连续性账本：暂无。\n']],
  [
    EPISODE,
    { ...NOVEL, adaptationMode: 'faithful-adaptation' },
    ['忠实改编编辑', '所属十章素材：[]', '现有章纲：null', '保持原作主线并完成忠实改编。', '2000-4000', '【章纲】'],
  ],
  [
    BATCH,
    { episodes: [{ episodeNumber: 3 }], dramaMode: 'overseas' },
    ['本批必须生成 1 集：[{"episodeNumber":3}]', '450-700', '"1000"'],
  ],
  [BATCH, NOVEL, ['十章级素材：', '连续完成本批章纲。', '"3000"']],
  [
    SCRIPT,
    {
      ...{ episodeNumber: 9, episodeOutline: { title: 'b', conflict: 'a' }, previousCandidate: { screenplay: '旧稿' } },
      ...{ projectConstraints: [{ title: '船', content: '只有一艘' }], writingWishes: '不写梦境' },
      ...{ writingStylePrompt: '短句', renamedCharacters: ['沈砚现名沈舟'] },
    },
    [
      '禁止重新出现的角色',
      '只有一艘',
      '不写梦境',
      '以它们为准）：短句',
      '沈砚现名沈舟',
      '== 本集动态',
      '目标第9集。',
      '{"conflict":"a","title":"b"}',
      '明显不同',
      '旧稿',
      '本集剧本正文',
    ],
  ],
  [
    REVERSE,
    { stage: 'title', dramaMode: 'overseas' },
    ['国内/海外：overseas', '全剧集纲：', 'selectedTitle', '"stage":"title"'],
  ],
  [REVERSE, { ...NOVEL, stage: 'world' }, ['按长篇的规则', '全书章纲：', '章纲已经确立的世界规则']],
  [REVERSE, { stage: '?' }, ['synopsis', 'endingLogic']],
])('%s, prompt %#', (task, context, inOrder) => {
  vi.spyOn(console, 'info').mockReturnValue()
  const { system, user } = getTaskHandler(task).buildPrompt(inputOf(task, context))
  let rest = `${system}\n${user}`
  for (const text of inOrder) {
    expect(rest).toContain(text)
    rest = rest.slice(rest.indexOf(text))
  }
  expect(`${system}${user}`).not.toMatch(/undefined|\[object/)
})

test.each([
  [
    'the last of the episodes that the author wants ends the story, and no other does',
    aBoard(21),
    '第21集是整部作品的最后一集',
  ],
  [
    'where the cards of an adapted book end, the story may end',
    placeAdaptationCard({ ...aBoard(80), adaptationRunId: 'run' }, aCard('card', 12, 21)),
    '剧情卡到第21集全部讲完',
  ],
])('%s', (_, board, ending) => {
  vi.spyOn(console, 'info').mockReturnValue()
  const endings = [19, 21].map((from) => {
    const episodes = board.episodes.slice(from - 1, Math.min(21, from + 1))
    const request = { board, evidence: episodeEvidenceOf(board, []), instruction: '', textRoom: 0 }
    const contexts = {
      [BATCH]: buildFusionOutlineBatchContext({ ...request, episodes, evidence: [] }),
      [EPISODE]: buildFusionOutlinePromptContext({ ...request, episode: episodes[0]! }),
      [SCRIPT]: buildCompactFusionScriptContext({ ...request, current: board, episodeNumber: from }),
    }
    return ([BATCH, EPISODE, SCRIPT] as const).map((task) => {
      const { user } = getTaskHandler(task).buildPrompt(inputOf(task, contexts[task]))
      return /第\d+集是整部作品的最后一集|剧情卡到第\d+集全部讲完/.exec(user)?.[0]
    })
  })
  expect(endings).toEqual([Array(3).fill(undefined), Array(3).fill(ending)])
})

const LABELLED = [
  '【标题】',
  '## 核心冲突：退婚',
  '集纲：他决定反击。',
  '她拦住他！',
  '【台词锚点】',
  '1. 原文｜张三｜你敢？',
  '- 改编 | 李四 | 我敢',
  '张三：走着瞧',
  '张三｜等着',
  '原文｜李四：滚',
  ...Array(6).fill('改编｜李四｜多的一句'),
].join('\r\n')

test.each<[string, AiTaskKind, string, object]>([
  [
    'labels',
    EPISODE,
    LABELLED,
    {
      episode: {
        episodeNumber: 7,
        title: '第7集：未命名',
        conflict: '退婚',
        summary: '他决定反击。\n她拦住他！',
        endingHook: '她拦住他！',
        wordTarget: '1000',
        dialogueAnchors: [
          { speaker: '张三', text: '你敢？', mode: 'original', sourceQuote: '你敢？' },
          { speaker: '李四', text: '我敢', mode: 'adapted' },
          { speaker: '张三', text: '走着瞧', mode: 'adapted' },
          { speaker: '张三', text: '等着', mode: 'adapted' },
          { speaker: '李四', text: '滚', mode: 'original', sourceQuote: '滚' },
          { speaker: '李四', text: '多的一句', mode: 'adapted' },
        ],
      },
      continuityLedger: '第7集完成：他决定反击。\n她拦住他！\n待承接：她拦住他！',
    },
  ],
  [
    'JSON with a list of episodes',
    EPISODE,
    '{"episodes":[{"title":"重逢","summary":"她回来了。"}],"continuityLedger":"账"}',
    { episode: { title: '重逢', conflict: '她回来了', dialogueAnchors: [] }, continuityLedger: '账' },
  ],
  [
    'numbered labels between remarks',
    EPISODE,
    '好的，以下是第7集的集纲：\n\n1. 【标题】欠条\n2. 【集纲】她上门。\n\n以上就是第7集的集纲，如需调整请告诉我。',
    { episode: { title: '欠条', summary: '她上门。' } },
  ],
  [
    'an outline that lists its beats, and the next one',
    EPISODE,
    '第7集：欠条\n**集纲**：\n1. 标题：报上写着失踪\n- **钩子**：电话响\n**结尾钩子**：门开了。\n\n第8集：对峙\n集纲：天台。',
    { episode: { title: '第7集：欠条', summary: '1. 标题：报上写着失踪\n钩子：电话响', endingHook: '门开了。' } },
  ],
  [
    'an outline whose last beat is called 钩子',
    EPISODE,
    '【标题】对质\n【集纲】\n1. 开场：她推门。\n2. 钩子：照片掉出来。\n【结尾钩子】照片背面有字\n【连续性账本】账',
    {
      episode: { summary: '1. 开场：她推门。\n2. 钩子：照片掉出来。', endingHook: '照片背面有字' },
      continuityLedger: '账',
    },
  ],
  [
    'beats that follow prose, or have no numbers',
    EPISODE,
    '## 集纲\n她推门。\n\n- 钩子：照片掉出来。\n**钩子**：有字。\n## 结尾钩子\n他的名字',
    { episode: { summary: '她推门。\n\n- 钩子：照片掉出来。\n钩子：有字。', endingHook: '他的名字' } },
  ],
  [
    'a table with labels in other words',
    EPISODE,
    '| 项目 | 内容 |\n|---|---|\n| 标题 | 欠条 |\n| 本集核心冲突 | 她要钱 |\n| 剧情梗概 | 她上门。 |\n| Ending Hook | 门开了 |',
    { episode: { title: '欠条', conflict: '她要钱', summary: '她上门。', endingHook: '门开了' } },
  ],
  [
    'JSON with the labels for names',
    EPISODE,
    '{"标题":"欠条","集纲":"她上门。","台词锚点":["原文｜林晚｜该还了"]}',
    { episode: { title: '欠条', summary: '她上门。', dialogueAnchors: [{ speaker: '林晚', mode: 'original' }] } },
  ],
  [
    'JSON below the name of the episode',
    EPISODE,
    '{"第7集":{"集标题":"欠条","剧情梗概":"她上门。","结尾悬念":"门开了"},"continuityLedger":"账"}',
    { episode: { title: '欠条', summary: '她上门。', endingHook: '门开了' }, continuityLedger: '账' },
  ],
  ['JSON that says nothing', EPISODE, '{"note":1}', { episode: { summary: '{"note":1}' } }],
  [
    'prose under a heading',
    EPISODE,
    '# 第12集 逆风翻盘\n他赢了。她走了。',
    { episode: { title: '第12集 逆风翻盘', conflict: '他赢了', summary: '他赢了。她走了。', endingHook: '她走了。' } },
  ],
  ['silence', EPISODE, ' ', { episode: { summary: '', title: '第7集：未命名' } }],
  [
    'fewer episodes than were asked for',
    BATCH,
    '{"episodes":[{"episodeNumber":"3","dialogueAnchors":[{"speaker":"甲"},null]},null]}',
    {
      episodes: [
        { episodeNumber: 3, wordTarget: '1000', dialogueAnchors: [{ speaker: '甲', text: '', mode: 'adapted' }] },
      ],
    },
  ],
  [
    'episodes that are numbered in words',
    BATCH,
    '{"episodes":[{"episodeNumber":"第11集"},{"title":"第十二章：归港"}]}',
    { episodes: [{ episodeNumber: 11 }, { episodeNumber: 12 }] },
  ],
  [
    'episodes that are counted anew',
    BATCH,
    '{"episodes":[{"episodeNumber":1,"title":"第1集：归港"},{"episodeNumber":2}]}',
    { episodes: [{ episodeNumber: 21 }, { episodeNumber: 24 }] },
  ],
  [
    'episodes under their names',
    BATCH,
    '{"第21集":{"标题":"归港","集纲":"甲"},"第24集":{"title":"离港","summary":"乙"}}',
    {
      episodes: [
        { episodeNumber: 21, title: '归港' },
        { episodeNumber: 24, title: '离港', summary: '乙' },
      ],
    },
  ],
  [
    'episodes in a table, without a column for their numbers',
    BATCH,
    '# 第21集至第24集集纲\n| 集 | 剧情梗概 | 钩子 |\n|:-:|---|---|\n| 第24集：离港 | 甲<br>乙 | 丙 |\n\n【连续性账本】账',
    {
      episodes: [{ episodeNumber: 24, title: '第24集：离港', summary: '甲\n乙', endingHook: '丙' }],
      continuityLedger: '账',
    },
  ],
  [
    'scenes in a table within an episode',
    BATCH,
    '## 第21集 — 归港\n剧情梗概：甲\n| 场次 | 剧情 |\n|---|---|\n| 1 | 熬汤 |\n\n## 第22集：离港\n剧情梗概：乙',
    {
      episodes: [
        { episodeNumber: 21, title: '第21集 — 归港' },
        { episodeNumber: 22, summary: '乙' },
      ],
    },
  ],
  [
    'a single episode with numbered scenes',
    BATCH,
    '{"集数":21,"剧情梗概":"甲","分场":{"1":"熬汤","2":"争勺"}}',
    { episodes: [{ episodeNumber: 21, summary: '甲' }] },
  ],
  [
    'a script that was cut, behind other members',
    SCRIPT,
    '{"script":{"title":"夜渡","screenplay":"△ 他说\\"走\\"，\\n她不走',
    { script: { title: '夜渡', screenplay: '△ 他说"走"，\n她不走', episodeNumber: 7 } },
  ],
  [
    'a plain script with brackets',
    SCRIPT,
    '```text\n[音效] 雨声\n△ 门开了\n```',
    { script: { screenplay: '[音效] 雨声\n△ 门开了' } },
  ],
  [
    'a script below its own title',
    SCRIPT,
    '{"script":{"screenplay":"第7集：夜渡\\n△ 门开了"}}',
    { script: { screenplay: '△ 门开了' } },
  ],
  ['a script without the record around it', SCRIPT, '{"script":"▲门开了"}', { script: { screenplay: '△ 门开了' } }],
  [
    'a script with measures',
    SCRIPT,
    '{"script":{"screenplay":"△ 门开了","durationSeconds":95.6,"sceneCount":-2,"episodeNumber":8}}',
    { script: { durationSeconds: 96, sceneCount: 0, episodeNumber: 8, title: '第7集：未命名' } },
  ],
])('reads %s', (_, task, reply, expected) => {
  const episodes = [{ episodeNumber: 21 }, { episodeNumber: 24 }]
  expect(read(task, reply, { episodeNumber: 7, episodes })).toMatchObject(expected)
})

test('an empty result is no success', () => {
  expect(() => read(SCRIPT, '```json\n```')).toThrow('JSON')
  for (const [task, reply] of [
    [SCRIPT, '{"script":{}}'],
    [BATCH, '{"episodes":[]}'],
    [REVERSE, '{"stage":"story","payload":[]}'],
  ] as const) {
    expect(getTaskHandler(task).validate(read(task, reply)), task).toBe(false)
  }
})

test('derived material is read by whatever names a model gives its members', () => {
  const ties = [
    { from: '沈舟（灯匠）', to: '船夫', type: '师徒', description: '教他掌灯', intensity: 70 },
    { to: '船夫' },
  ]
  const characters = [{ name: '沈舟', 定位: '主角', description: '守灯人', id: 1 }]
  expect(read(REVERSE, JSON.stringify({ payload: { characters, relations: ties } }), { stage: 'characters' })).toEqual({
    stage: 'characters',
    payload: {
      characters: [{ name: '沈舟', role: '主角', description: '守灯人' }],
      relationships: [{ fromName: '沈舟', toName: '船夫', type: '师徒', description: '教他掌灯', intensity: 70 }],
    },
  })
  const payload = {
    worldviewEntries: [{ type: '规矩', name: '灯不灭船不行', description: '灯灭即祭' }],
    organizations: [],
  }
  expect(read(REVERSE, JSON.stringify({ payload }), { stage: 'world' })).toMatchObject({
    payload: { worldviewEntries: [{ type: '规矩', title: '灯不灭船不行', content: '灯灭即祭' }], organizations: [] },
  })
})

test("every task accepts the local cloud's answer at the first try", async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const { model, cloud } = await startModelClient()
  const skills = { ...startTestAi([], []).skills, buildPromptInput }
  const asked = () => cloud.requestsTo(({ taskType }) => taskType !== '').length

  async function run(task: AiTaskKind, context: AiTaskContext) {
    const ai = startTestAi(fusionHandlers, [], { model, skills })
    const before = asked()
    await ai.startStream(aTaskRequest(task, { context, settings: {} }))
    const end = await ai.streamEnd()
    expect(end, task).toMatchObject({ type: 'done' })
    expect(asked() - before, task).toBe(1)
    return asRecord(asRecord(end).result)
  }

  expect(await run(EPISODE, { episodeNumber: 7 })).toMatchObject({ episode: { title: '第7集：示例集名' } })
  const episodes = [{ episodeNumber: 12 }, { episodeNumber: 14 }]
  expect(await run(BATCH, { ...NOVEL, episodes })).toMatchObject({ episodes })
  const { screenplay } = asRecord((await run(SCRIPT, { episodeNumber: 3 })).script)
  expect(adaptationScriptLengthWarning(String(screenplay))).toEqual([])
  expect(await run(REVERSE, { stage: 'positioning' })).toMatchObject({ payload: { genre: '示例悬疑' } })
})
