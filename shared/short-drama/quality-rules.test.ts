/*
 * Runs script lines, hook labels, genre choice, the farming chain and the whole episode report
 * through tables of short samples. The first tables test one function each, and the report's tests
 * then put such lines together into an episode. Many rows come in near pairs, one on each side of
 * a rule, so a changed expectation usually moves a boundary.
 */
import { describe, expect, test } from 'vitest'
import { resolveDeterministicReport } from './episode-report'
import { validateFarmingBusinessChain } from './farming-chain'
import { hasAffirmativeAlias, resolveContextGenreProfile, resolveGenreQualityProfile } from './genre-recognition'
import type { GenreQualityProfile } from './genre-types'
import { stripShortDramaHookPreviewLabels } from './hook-labels'
import { classifyScriptLine } from './script-lines'

// A scene number alone makes no heading: 第一场：重逢 is one, 第一场雪落了下来 is narration. An empty bracket,
// or a name of 22 characters, keeps a line from being speech.
test.each([
  ['1—3 夜 内 出租屋', 'scene'],
  ['1-3夜', 'scene'],
  ['2-1日 内 教室', 'scene'],
  ['第1场 日 内', 'scene'],
  ['第一场：重逢', 'scene'],
  ['场景1-2：教室', 'scene'],
  ['【场景一】', 'scene'],
  ['第一场雪落了下来', 'other'],
  ['场景一变', 'other'],
  ['3-5 天过去了', 'other'],
  ['△ 镜2 推门', 'numbered-shot'],
  ['△镜子碎了', 'action'],
  ['△', 'other'],
  ['**林晚**（冷着脸）OS：你来了', 'dialogue'],
  ['林晚OS：你来了', 'bare-dialogue'],
  ['林晚（）：你来了', 'other'],
  ['林晚:你来了', 'other'],
  [`${'名'.repeat(22)}：你来了`, 'other'],
])('the line %s is %s', (line, kind) => {
  expect(classifyScriptLine(line)).toBe(kind)
})

// A preview cuts off what follows only after the last scene heading. In the row with the stray
// preview a heading comes later, so just that line goes.
test.each([
  ['one in traditional characters too', '△ 門開了\n\n【下集預告】\n甲（笑）：是我', '△ 門開了'],
  ['a closing preview goes whole', '△ 门开了\n\n【下集预告】\n甲（笑）：是我', '△ 门开了'],
  ['a hook line goes alone', '△ 一\n\n【本集钩子】是谁？\n\n△ 二', '△ 一\n\n△ 二'],
  [
    'an action line loses only its label',
    '△ 结尾钩子：门后站着他\n△**【集尾钩子】**：灯灭了\n【集尾钩子】△ 船沉了\n△ 本集钩子',
    '△ 门后站着他\n△ 灯灭了\n△ 船沉了',
  ],
  ['notes to the crew go', '△ 一\n> 提示：本集台词较密\n**导演说明**：慢。\n系统提示：叮', '△ 一\n系统提示：叮'],
  ['decorated labels', '△ 一\r\n**End Hook:** 是谁\r\n## Next\r\n他来了', '△ 一'],
  ['a preview that starts within a line', '△ 门开了。【下集预告】他来了', '△ 门开了。'],
  ['scenes after a stray preview stay', '【下集预告】他来了\n1-2 夜 内 家\n△ 二', '1-2 夜 内 家\n△ 二'],
  [
    'words that only resemble a label stay',
    'Next door 亮着灯\n甲（笑）：等下集预告吧',
    'Next door 亮着灯\n甲（笑）：等下集预告吧',
  ],
])('hook labels: %s', (_case, text, stripped) => {
  expect(stripShortDramaHookPreviewLabels(text)).toBe(stripped)
})

describe('genre', () => {
  // The window before an alias is ten characters. 避免 and eight spaces just fit; with nine spaces 避
  // falls outside and the refusal is no longer seen. 避免了 does not count either, because 了 stands
  // between.
  test.each([
    ['不要写成“甜宠”', false],
    ['不要写成甜宠，后期转甜宠', true],
    [`避免${' '.repeat(8)}甜宠`, false],
    [`避免${' '.repeat(9)}甜宠`, true],
    ['特别甜宠', true],
    ['是不是甜宠', true],
    ['不写甜宠', false],
    ['没有甜宠', false],
    ['不想要甜宠', false],
    ['无甜宠', false],
    ['避免了甜宠', true],
  ])('%s asks for it: %s', (text, asks) => {
    expect(hasAffirmativeAlias(text, '甜宠')).toBe(asks)
  })

  // chapterSummary and userPrompt are not read, so their 悬疑 changes nothing. The three 宫斗 sit in
  // task_plan, which is left out. An unknown id is still the first non-empty one: the report's
  // court_palace is not tried, and the project's own words decide.
  test.each([
    [{}, 'general_short_drama'],
    [{ projectGenre: '校园', chapterSummary: '两人去看恐怖片。', userPrompt: '写得悬疑些' }, 'general_short_drama'],
    [{ projectGenre: '都市', projectPremise: '女孩遇见总看恐怖片的邻居。' }, 'general_short_drama'],
    [{ projectGenre: '宮鬥' }, 'court_palace'],
    [
      {
        projectGenre: '古言',
        workflowDocuments: [
          { key: 'task_plan', content: '第三集：宫斗，宫斗，宫斗' },
          { key: 'current_status', content: '种田文，全家种田，主打发家致富。她重生一次。不要甜宠' },
        ],
      },
      'farming_business_family',
    ],
    [
      { projectGenre: '都市', workflowDocuments: [{ key: 'current_status', content: '他创业失败，又去创业' }] },
      'general_short_drama',
    ],
    [{ genreQualityProfileId: ' ', genreProfileId: ' court_palace ', projectGenre: '悬疑' }, 'court_palace'],
    [
      { genreProfileId: 'unknown', deterministicReport: { profileId: 'court_palace' }, genre: '悬疑' },
      'suspense_thriller',
    ],
  ])('%j selects %s', (context, genreId) => {
    expect(resolveContextGenreProfile(context).genreId).toBe(genreId)
  })
})

const FARMING_GROUPS = Object.entries({
  resource_problem: '缺',
  concrete_solution: '法',
  visible_output: '产',
  beneficiary: '益',
  familiar_obstacle: '阻',
  next_resource_crisis: '危',
}).map(([id, signal]) => ({ id, label: signal, signals: [signal] }))

// The groups are passed in reverse to show that they are found by id. The crisis has to come late:
// at index 7 of 10 characters it passes, at 6 it does not. In the last row 危 is missing, and the
// wrong order goes unreported.
test.each([
  ['缺法产益阻..危..', undefined],
  ['缺法产益阻.危...', '集尾下一轮资源危机'],
  ['缺法益产阻危', '种田经营链路顺序'],
  ['益产法缺阻', undefined],
])('the farming chain of %s breaks at %s', (text, ref) => {
  expect(validateFarmingBusinessChain(text, FARMING_GROUPS.toReversed())).toMatchObject(
    ref ? { passed: false, ref } : { passed: true },
  )
})

describe('episode report', () => {
  const general = resolveGenreQualityProfile()
  const profileWith = (signalGroups: typeof FARMING_GROUPS): GenreQualityProfile => ({
    ...general,
    genreId: 'farming_business_family',
    deterministicChecks: { structureChain: [], signalGroups },
  })
  // Passes on its own and ends in a line break, so an appended text starts a new line and the
  // findings are due to it alone.
  const SOUND = '第1集：欠条\n**1-1 夜 内 面馆**\n人物：甲、乙\n△ 乙拿出欠条。\n甲（冷着脸）：我知道你没有证据。\n'

  function findings(text: string, context = {}, profile = profileWith([])) {
    const { qualityStatus, checks } = resolveDeterministicReport(context, text, profile)
    return [qualityStatus, ...checks.filter(({ passed }) => !passed).map(({ id }) => id)]
  }

  // Ninety characters of speech pass when half of them are commas, while 46 without a pause are
  // reported. 1—1 repeats the number of the first scene despite its other dash. Three findings may
  // still pass or ask for revision, depending on which they are.
  test.each([
    ['', ['pass']],
    [`甲（拍桌）：${'字，'.repeat(45)}`, ['pass']],
    [`甲（拍桌）：${'字'.repeat(46)}`, ['pass', 'speech-length']],
    [`甲（拍桌）：${'字'.repeat(71)}`, ['pass', 'speech-split']],
    ['1—1 日 外 街口\n他走了', ['pass', 'scene-numbers', 'stray-lines']],
    ['第一场 日 内\n场景：客厅\n第二场 夜 内\n场景：客厅\n场景：阳台', ['pass']],
    ['出場人物：林晚\n△ 林晚覺得冷', ['pass', 'filmable-action']],
    ['△ 甲觉得纸上写着：快逃', ['pass', 'filmable-action']],
    ['△ 乙怀疑地打量他，把戒指放进她手心里。\n△ 纸条上写着：我知道你在哪。', ['pass']],
    ['（闪回）\n▲ 门开了。\n乙(冷笑):还钱。\n——闪回结束——\n—— 十年后 ——\n黑屏。', ['pass']],
    ['乙：还钱\n△镜1. 特写\n△ 甲心想不妙', ['pass', 'numbered-shots', 'dialogue-state', 'filmable-action']],
    ['1-1 夜 内 面馆\n他走了\n△镜1. 特写', ['needs-revision', 'scene-numbers', 'numbered-shots', 'stray-lines']],
  ])('a sound episode followed by "%s"', (more, expected) => {
    expect(findings(SOUND + more)).toEqual(expected)
  })

  test('nothing is said about words that the lists miss, nor is a silent episode failed', () => {
    const unlisted = '1-1 夜 内 面馆\n△ 乙交还钥匙。\n甲（摊手）：店归我。'
    expect(findings(unlisted, {}, profileWith(FARMING_GROUPS))).toEqual(['pass'])
    // Missing dialogue is reported but does not fail an episode that has a scene heading.
    expect(findings('1-1 夜 内 面馆\n△ 乙交还钥匙。')).toEqual(['pass', 'dialogue-lines'])
  })

  test('prose is no script', () => {
    expect(findings('雨停了。“还钱。”他说。')).toEqual(
      expect.arrayContaining(['fail', 'scene-headers', 'dialogue-lines']),
    )
  })

  test('length and genre are held against target and profile', () => {
    const farming = profileWith(FARMING_GROUPS)
    // 缺法 shows two of the six groups, and that alone adds no finding; only the length does.
    expect(findings(`${SOUND}△ 缺法`, { targetWordCount: 1000 }, farming)).toEqual(['pass', 'word-count'])
    expect(resolveDeterministicReport({}, `${SOUND}△ 缺法益产阻危`, farming).issues).toMatchObject([
      { severity: 'hint', category: 'type-fit', ref: '种田经营链路顺序' },
    ])
  })
})
