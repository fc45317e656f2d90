import { describe, expect, it } from 'vitest'
import { formatWorldviewContext } from './common'
import { readReply } from './testing'

const ONE_CHAPTER = '【章节】渡口\n林晚把铜钥匙藏进木匣。那只木匣用来藏信。'
const TWO_CHAPTERS = `${ONE_CHAPTER}\n\n【章节】空宅\n她用铜 钥匙开了门。`
const evidence = [{ snippet: '林晚把铜钥匙藏进木匣。' }]
const many = (count: number) => Array.from({ length: count }, (_, at) => ({ name: `名${at}`, evidence }))

it('tells of the worldview what the chunk names, then what the author has listed first', () => {
  const worldviewEntries = ['灯塔', '盐道', '木匣', '渡口'].map((title) => ({ type: '地理', title, content: '旧事' }))
  const told = formatWorldviewContext({ chunkText: ONE_CHAPTER, worldviewEntries }, 3, 260)
  expect(told).toBe('- [地理] 木匣：旧事\n- [地理] 渡口：旧事\n- [地理] 灯塔：旧事')
})

describe('characters', () => {
  const read = (reply: unknown, pass = 'primary', chunkText = ONE_CHAPTER, isCut = false) =>
    readReply('fulltext-character-extract', { chunkText, assetExtractionPass: pass }, reply, isCut)

  it.each([
    [{ confidence: 0.9 }, { confidence: 0.4, role: '待确认角色', appearanceCount: 1, importance: 'minor' }],
    [{ evidence }, { confidence: 0.6, firstSeenTitle: '渡口', evidence: [{ chapterTitle: '渡口' }] }],
    [
      { aliases: ['林晚', '晚娘', '晚娘'], appearanceCount: 2.6 },
      { aliases: ['晚娘'], appearanceCount: 3 },
    ],
    [
      { name: '林晚（女主）/晚娘', importance: '主角', ageProfile: '十七八岁的少女', tags: '信使，倔强' },
      {
        ...{ name: '林晚', aliases: ['晚娘'], importance: 'main', tags: ['信使', '倔强'] },
        ageProfile: { ageDescription: '十七八岁的少女' },
      },
    ],
  ])('cleans %j', (given, expected) => {
    expect(read({ characters: [{ name: '林晚', ...given }, {}, 7] }).characters).toMatchObject([expected])
  })

  it.each([
    { 角色: [{ 姓名: '林晚', 证据: '林晚把铜钥匙藏进木匣。' }], 形象: [] },
    { characters: ['林晚（船娘）'] },
    { name: '林晚', tags: ['船'] },
  ])('finds who is named in %j', (reply) => {
    expect(read(reply).characters).toMatchObject([{ name: '林晚' }])
  })

  it('leaves a note that tells two people apart, and knows whose look it is', () => {
    const names = ['王夫人（知府之妻）', '王夫人（船主之妻）', '店小二（甲）', '护卫（群）']
    const looks = [...names, '林晚（女主）'].map((角色) => ({ 角色, 名称: '素服', 证据: '林晚把铜钥匙藏进木匣。' }))
    const found = read({ characters: [...names, '“林晚”'].map((name) => ({ name })), appearances: looks })
    expect(found.characters?.map(({ name }) => name)).toEqual([...names, '林晚'])
    expect(found.appearances?.map(({ characterName }) => characterName)).toEqual([...names, '林晚'])
  })

  it.each([
    ['without it nobody is named', {}, ['师父（林晚的）', '护卫（甲）', '护卫（乙）']],
    ['the project has cards by age', { existingCharacterNames: ['沈舟（少年）', '沈舟（老年）'] }, ['沈舟（少年）']],
    ['the profile was asked for so', { rosterCharacters: [{ name: '王夫人（知府之妻）' }] }, ['王夫人（知府之妻）']],
    ['an earlier chunk has left it', { knownCandidateNames: ['王夫人（知府之妻）'] }, ['王夫人（知府之妻）']],
  ])('leaves a note where %s', (_, context, characters) => {
    const found = readReply('fulltext-character-extract', { chunkText: ONE_CHAPTER, ...context }, { characters })
    expect(found.characters?.map(({ name }) => name)).toEqual(characters)
  })

  it('takes no list that it does not know for an empty chunk', () => {
    expect(read({ complete: true }).characters).toEqual([])
    expect(() => read({ people: [{ who: '林晚' }], looks: [{}] })).toThrow('缺少 characters 数组')
  })

  it('guesses no chapter in a chunk of two, and leaves an appearance without proof to the author', () => {
    const appearances = [{ characterName: '林晚', name: '夜行', evidence: [{ chapterTitle: '渡口' }] }]
    expect(read({ characters: many(1), appearances }, 'primary', TWO_CHAPTERS)).toMatchObject({
      characters: [{ chapterTitles: [], firstSeenTitle: '' }],
      appearances: [{ name: '夜行', evidence: [], confidence: 0.4 }],
      rawAppearanceCount: 1,
    })
  })

  it('knows a chapter by a part of its title, or by its whole line', () => {
    const chunkText = '【章节】第一回 风起\n林晚上了船。\n\n【章节】第二回 归航\n船夫抬头。'
    const proofs = ['第一回', '【章节】第二回 归航', '第三回'].map((chapterTitle) => ({
      chapterTitle,
      snippet: '林晚',
    }))
    const [found] = read({ characters: [{ name: '林晚', evidence: proofs }] }, 'primary', chunkText).characters!
    expect(found).toMatchObject({ chapterTitles: ['第一回 风起', '第二回 归航', '第三回'] })
  })

  it('counts what it cuts off, and keeps only whole profiles of a cut reply', () => {
    const kept = ['roster', 'primary'].map((pass) => read({ characters: many(70) }, pass))
    expect(kept.map((result) => [result.characters?.length, result.rawCharacterCount])).toEqual([
      [60, 70],
      [20, 70],
    ])
    const cut = read('{"characters":[{"name":"甲"},{"name":"乙"},{"name":"丙","role":"船', 'profile', ONE_CHAPTER, true)
    expect(cut).toMatchObject({ complete: false, truncated: true, characters: [{ name: '甲' }, { name: '乙' }] })
  })
})

describe('scenes', () => {
  const read = (scenes: unknown[], pass: string) =>
    readReply('fulltext-scene-extract', { chunkText: ONE_CHAPTER, assetExtractionPass: pass }, { scenes }).scenes!

  it.each([
    ['roster', 30, true],
    ['profile', 41, undefined],
    ['coverage-audit', 6, undefined],
  ])('a %s pass keeps %i, and those without proof last', (pass, count, isBaseState) => {
    const scenes = read([{ name: '无据' }, ...many(40)], pass)
    expect(scenes).toHaveLength(count)
    expect(scenes[0]).toMatchObject({ name: '名0', sourceRefs: [{ chapterTitle: '渡口', reason: '正文证据' }] })
    expect(scenes[0]?.assetState?.isBaseState).toBe(isBaseState)
  })
})

describe('a traditional text that is answered in simplified characters', () => {
  const chunkText = '【章节】第一回 風起\n陳平安把「青銅鏡」藏進龍門客棧。'
  const quote = { chapterTitle: '第一回 风起', snippet: '陈平安把“青铜镜”' }
  const written = { chapterTitle: '第一回 風起', snippet: '陳平安把「青銅鏡」' }
  const read = (task: string, reply: unknown) => readReply(`fulltext-${task}-extract`, { chunkText }, reply)

  it('names people and places as the text does', () => {
    const evidence = [{ ...quote, snippet: '陈平安' }]
    expect(read('character', { characters: [{ name: '陈平安', evidence }] }).characters).toMatchObject([
      { name: '陳平安', chapterTitles: ['第一回 風起'], evidence: [{ snippet: '陳平安' }] },
    ])
    expect(read('scene', { scenes: [{ name: '龙门客栈', evidence }] }).scenes).toMatchObject([{ name: '龍門客棧' }])
  })

  it('finds the props, in quotation marks too', () => {
    for (const reply of [
      '道具：青铜镜\n描述：照出旧事',
      '道具：“青铜镜”\n描述：照出旧事',
      '名稱：青銅鏡\n描述：照出舊事',
    ])
      expect(read('prop', reply)).toMatchObject({ props: [{ name: '青銅鏡', chapterTitles: ['第一回 風起'] }] })
    const prop = { name: '青铜镜', storyFunction: '照出旧事', evidence: [quote] }
    expect(read('prop', { props: [prop] })).toMatchObject({ props: [{ name: '青銅鏡', evidence: [written] }] })
    expect(read('prop', '無新增道具。')).toEqual({ props: [], propText: true })
  })
})

describe('props', () => {
  const knownPropCatalog = [{ id: 'known', name: '旧匣', aliases: ['宝匣'] }]
  const read = (reply: unknown, isCut = false) =>
    readReply('fulltext-prop-extract', { chunkText: TWO_CHAPTERS, knownPropCatalog }, reply, isCut)

  it.each([
    '**道具**：铜钥匙\n\n描述：开门',
    '## 道具清单\n\n**铜钥匙**\n开门',
    '```text\n以下是结果\n### 铜钥匙\n开门\n```',
    '1. 铜钥匙：开门',
    '- 铜钥匙：开门',
    '- 道具：铜钥匙\n- 描述：开门',
    '铜钥匙：开门',
    '好的，本片段的道具如下：\n\n### 1. 铜钥匙\n描述：开门\n\n**说明**：其余物件：茶杯、桌椅，都是背景。\n不单列。',
    '道具1：铜钥匙（开门）\n描述：开门\n\n以上为本片段的全部道具。',
    '| 序号 | 道具 | 描述 |\n| --- | --- | --- |\n| 1 | 铜钥匙 | 开门 |',
    '```json\n[{"名称":"铜钥匙","描述":"开门"}]\n```',
    '{"道具":[{"名称":"铜钥匙","描述":"开门"}]}',
  ])('reads %j', (reply) => {
    expect(read(reply)).toEqual({
      propText: true,
      props: [expect.objectContaining({ name: '铜钥匙', description: '开门', chapterTitles: ['渡口', '空宅'] })],
    })
  })

  it.each([
    ['无新增道具。', undefined],
    ['本片段没有新增道具。', undefined],
    ['抱歉，本段未提及任何道具。', undefined],
    ['經檢查，本片段未發現需要單獨建卡的道具，均為日常物品。\n說明：茶杯是背景。', undefined],
    ['铜钥匙无疑是关键道具', ['未识别到道具名称和描述']],
    ['```\n```', ['道具提取没有返回可用文本；无道具时应明确返回“无新增道具”']],
    ['1.木匣', ['未识别到道具名称和描述']],
    ['道具：木匣\n道具：玉玺\n描述：传国', ['道具“木匣”缺少描述', '道具“玉玺”未在当前正文找到原名']],
  ])('finds nothing in %j', (reply, issues) => {
    const { props, propExtractionIssues } = read(reply)
    expect([props, propExtractionIssues]).toEqual([[], issues])
  })

  it('drops the last prop of a cut reply, and has the chunk asked again', () => {
    const result = read('道具：木匣\n描述：藏信\n道具：铜钥匙\n描述：开', true)
    expect(result).toMatchObject({ props: [{ name: '木匣' }], propExtractionIssues: [expect.any(String)] })
  })

  const box = { name: '木匣（藏信）', storyFunction: '藏信', evidence: [{ chapterTitle: '渡口', ...evidence[0] }] }

  it.each([
    [{ evidence: [{ chapterTitle: '空宅', ...evidence[0] }] }, '证据及章节'],
    [{ name: '木匣（藏剑）' }, '主名必须'],
    [{ matchedPropId: 'known' }, 'matchedPropId'],
    [{ canonicalNameEvidence: '那只木匣' }, '纠名必须'],
    [{ storyFunction: '' }, '缺少具体剧情功能'],
  ])('drops a JSON prop with %j', (fault, issue) => {
    const result = read({ props: [{ ...box, ...fault }] })
    expect(result).toEqual({ props: [], propExtractionIssues: [expect.stringContaining(issue)] })
  })

  it('keeps the aliases of a JSON prop that the text or its entry knows', () => {
    const claim = { matchedPropId: 'known', identityEvidence: '那只木匣', aliases: ['宝匣', '木匣', '神匣'] }
    expect(read({ props: [{ ...box, ...claim }] }).props).toMatchObject([{ aliases: ['宝匣', '木匣'] }])
    expect(() => read({ items: [] })).toThrow('缺少 props 数组')
  })
})
