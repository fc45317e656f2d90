/*
 * Feeds replies as models write them to compileAdaptationDraft and compares the records that come
 * back. The first table pairs a task and a reply with the part of the draft that matters, the
 * second puts written chapter ranges into a one-field stage, and the last test sends JSON. The
 * replies are run through the real field, value and range readers, so a change in one of those can
 * fail a row here.
 */
import { expect, it } from 'vitest'
import { type AdaptationTaskName, compileAdaptationDraft } from './draft-compiler'

/**
 * Joined with CRLF, so that line ends of that kind are covered too. The first stage has no title
 * and takes 阶段 1. The second has no target range and takes episodes 1 to 80, and its unlabelled
 * line joins the goal above it. The third never closes although the others do, so it counts as cut
 * off and is dropped.
 */
const STAGES = [
  '好的，下面是 {整理} 结果。',
  '<STAGE>',
  '原书范围：第十二章到第三十章',
  'Target Range: 第一百零五集至第一百二十集',
  '主角事件:',
  '- 他说：走，于是众人散去',
  '* 3年后重逢',
  'Evidence Refs：',
  '- 第3章：他拒绝了提亲；她、他都没有回头',
  '</STAGE>',
  '<stage id="2">',
  'TITLE: “归来”',
  'SOURCE_RANGE: 第5章',
  'GOAL: 夺回账本',
  '还要让对方认账',
  '</stage>',
  '<TONE>',
  'CORE_TONE: 冷峻',
  'HUMOR_LEVEL: 低',
  '</TONE>',
  '<STAGE>',
  'TITLE: 没有写完',
].join('\r\n')

/**
 * One field a line, since labels are recognized only at the start of a line. Two cards joined with
 * + have no line break between them.
 */
const card = (...fields: string[]) => ['<CARD>', ...fields, '</CARD>'].join('\n')

// Each row holds a title, the task, the reply and the expected part. The tuple type keeps the task
// a known name instead of any string. Two rows show that 0 counts as no answer where a number is
// read: INTENSITY: 0 gives 50, while 约70/100 gives 70.
it.each<[string, AdaptationTaskName, string, object]>([
  [
    'stages, the last one cut',
    'adaptation-stage-map',
    // The brace before the first tag is no JSON either.
    STAGES,
    {
      __partial: false,
      stages: [
        {
          ...{ id: 'stage-1', title: '阶段 1', sourceChapterStart: 12, sourceChapterEnd: 30 },
          ...{ targetEpisodeStart: 105, targetEpisodeEnd: 120 },
          protagonistEvents: ['他说：走，于是众人散去', '3年后重逢'],
          evidenceRefs: ['第3章：他拒绝了提亲；她、他都没有回头'],
        },
        {
          ...{ index: 2, title: '归来', goal: '夺回账本\n还要让对方认账' },
          ...{ sourceChapterStart: 5, sourceChapterEnd: 5, targetEpisodeStart: 1, targetEpisodeEnd: 80 },
        },
      ],
      toneProfile: { coreTone: '冷峻', humorLevel: 0 },
    },
  ],
  ['no stage', 'adaptation-stage-map', '我不能这样做。', { __partial: true, stages: [] }],
  [
    'cards with a tie to the protagonist',
    'adaptation-plot-cards',
    card('SYNOPSIS: {甲}出走', 'FUNCTION: 真相', 'RESULT: 失去账本', 'CHARACTERS: 甲；乙') +
      card('SYNOPSIS: 闲话', 'FUNCTION: 高潮', '主角关联：可删支线'),
    {
      __partial: false,
      cards: [
        {
          ...{ function: 'reveal', protagonistResult: '失去账本', protagonistRelation: 'external-pressure' },
          ...{ participatingCharacterIds: ['甲', '乙'], targetEpisodeEnd: 10 },
        },
        { function: 'trigger', protagonistRelation: 'side-branch' },
      ],
    },
  ],
  [
    'a card without such a tie',
    'adaptation-plot-cards',
    card('SYNOPSIS: 大雨', 'PROTAGONIST_RELATION: 外部压力'),
    { __partial: true, cards: [{ synopsis: '大雨' }] },
  ],
  [
    'a card that leaves out its plot',
    'adaptation-plot-cards',
    card('PROTAGONIST_ACTION: 拔刀', 'SYNOPSIS: 同上', 'STORY_BEATS:', '- （此处省略）', '- ……'),
    { __partial: true, cards: [{ protagonistRelation: 'direct-action', synopsis: '', storyBeats: [] }] },
  ],
  [
    'a card that tells what is said and written in it',
    'adaptation-plot-cards',
    card('标题：退婚', '摘要：他问：走吗？', '周叔：不走。', '标题：报上的失踪案', '人物：甲'),
    {
      cards: [
        {
          title: '退婚',
          synopsis: '他问：走吗？\n周叔：不走。\n标题：报上的失踪案',
          participatingCharacterIds: ['甲'],
        },
      ],
    },
  ],
  [
    'a card behind one without an end',
    'adaptation-plot-cards',
    `<CARD>\nTITLE: 甲\nSYNOPSIS: 一\nRESULT: 旧\n${card('TITLE: 乙', 'SYNOPSIS: 二', 'RESULT: 新')}`,
    {
      cards: [
        { title: '甲', synopsis: '一', result: '旧' },
        { title: '乙', synopsis: '二', result: '新' },
      ],
    },
  ],
  [
    'a card whose fields are a list, and a numbered list',
    'adaptation-plot-cards',
    card(
      ...['- FUNCTION: 局势反转（他识破了）', '- PROTAGONIST_RELATION: 可删支线（因果弱）', '- SYNOPSIS: 退婚'],
      ...['- CHARACTERS: 甲（账房，二十岁），乙、007', '- MERGE_CANDIDATES: 无', '- STORY_BEATS:'],
      ...['  1. 他摔了账本：满堂安静', '  2. 乙捡起账本'],
    ),
    {
      __partial: false,
      cards: [
        {
          ...{ function: 'reversal', protagonistRelation: 'side-branch', synopsis: '退婚', mergeCandidates: [] },
          participatingCharacterIds: ['甲（账房，二十岁）', '乙', '007'],
          storyBeats: ['他摔了账本：满堂安静', '乙捡起账本'],
        },
      ],
    },
  ],
  [
    'events that begin with their chapters, without list marks',
    'adaptation-plot-cards',
    card('STORY_BEATS:', '原书第3章：他摔了账本', '第4-5章：乙捡起账本', 'NEXT_HOOK: 账在谁手里'),
    { cards: [{ storyBeats: ['原书第3章：他摔了账本', '第4-5章：乙捡起账本'], nextHook: '账在谁手里' }] },
  ],
  [
    'numbers with words around them',
    'adaptation-character-bible',
    '<CHARACTER>\nFIRST_APPEARANCE_CHAPTER: 第十二章\nMERGE_CONFIDENCE: 85%\n</CHARACTER>' +
      '<CHARACTER>\nMERGE_CONFIDENCE: 8/10\n</CHARACTER>' +
      '<RELATIONSHIP>\nINTENSITY: 约70/100\n</RELATIONSHIP>',
    {
      characters: [{ firstAppearanceChapter: 12, mergeConfidence: 0.85 }, { mergeConfidence: 0.8 }],
      relationships: [{ intensity: 70 }],
    },
  ],
  [
    'people and what ties them',
    'adaptation-character-bible',
    '<CHARACTER>\nTITLE: 甲\n</CHARACTER><CHARACTER></CHARACTER><RELATIONSHIP>\nFROM: 甲\nINTENSITY: 0\n</RELATIONSHIP>',
    {
      __partial: false,
      characters: [{ name: '甲' }, { name: '角色 2' }],
      relationships: [{ fromCharacterId: '甲', toCharacterId: '', type: '关系', intensity: 50 }],
    },
  ],
  [
    'a lead without a reason',
    'adaptation-lead-identify',
    '<LEAD>\nNAME: 甲\nCONFIDENCE: 高\n</LEAD>',
    { __partial: true, candidates: [{ id: 'lead-1', name: '甲', role: 'other', confidence: 0 }] },
  ],
  [
    'a tone without tags',
    'adaptation-tone-profile',
    '核心基调：冷峻',
    { __partial: false, profile: { coreTone: '冷峻' } },
  ],
])('reads %s', (_, task, reply, expected) => {
  // toMatchObject ignores fields that a row leaves out, so a row without __partial says nothing
  // about completeness. Lists must agree in length, though: that is how the first row proves that
  // the unfinished stage is gone. The raw draft has to be the reply, character for character.
  expect(compileAdaptationDraft(task, reply)).toMatchObject({ ...expected, __compiled: true, __rawDraft: reply })
})

// The end is the largest number found, which is why 60-31 gives 60 and 60. 第1卷 and 共30章 are no
// chapters of the range, nor is the 3 of 3天后. Where no number is found, the range is 1 to 1.
it.each([
  ['第31章～第60章', 31, 60],
  ['第31章——第60章（共30章）', 31, 60],
  ['第1卷第3章至第1卷第9章', 3, 9],
  ['第一部分：第五章', 5, 5],
  ['第1章、第2章、第4章，共6章', 1, 4],
  ['第12章 夜渡 — 第15章：3天后', 12, 15],
  ['5-8（共4章）', 5, 8],
  ['第5章至第8章，对应第40集', 5, 8],
  ['60-31', 60, 60],
  ['前三章', 1, 3],
  ['原文未明确', 1, 1],
])('reads %s as a range', (written, start, end) => {
  const { stages } = compileAdaptationDraft('adaptation-stage-map', `<STAGE>\nSOURCE_RANGE: ${written}\n</STAGE>`)
  // The list of one also proves that the reply made exactly one stage.
  expect(stages).toMatchObject([{ sourceChapterStart: start, sourceChapterEnd: end }])
})

// The <CARD> stands in a JSON string behind the first brace, so it opens no block. toEqual, unlike
// toMatchObject, fails on additional fields: no default is filled in for the character, and
// __partial stays unset.
it('takes a reply in JSON as it is', () => {
  const reply = '```json\n{"characters":[{"note":"<CARD>"}]}\n```'
  expect(compileAdaptationDraft('adaptation-character-bible', reply)).toEqual({
    characters: [{ note: '<CARD>' }],
    __compiled: true,
    __rawDraft: reply,
  })
})
