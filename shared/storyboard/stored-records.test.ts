import { describe, expect, it } from 'vitest'
import { normalizeStoryboardCreativeConfig, parseStoryboardCreativeConfig } from './creative-config'
import { normalizeStoryboardOptions, parseStoryboardOptionsSnapshot, storyboardOptionsToContext } from './options'
import { normalizeStoryboardSegmentPlans, normalizeStoryboardSegmentRepairScope } from './segment-plans'
import { isStoryboardSkillContentVersionAtLeast } from './skill-version'
import { isStoryboardSoftCheckTask, normalizeStoryboardSoftCheckReport } from './soft-check-report'

const oldCreative = {
  version: 1,
  genre: 'comedy',
  modules: ['phone-chibi', 'no-gore', 'guoman-emotion-swing', 'comedy-reaction'],
  projectTone: '',
  characters: [{ characterId: 'c', temperament: '冷', performance: '慢', qAssetId: 'q' }],
  continuityNotes: '旧',
}
const defaults = normalizeStoryboardOptions({})
const options = normalizeStoryboardOptions({
  scriptSplitScreenplayDialogueMode: 'adapted',
  scriptSplitStoryboardSegmentCount: '7',
  scriptSplitStoryboardWildCameraLevel: 'accent',
  scriptSplitStoryboardCreative: oldCreative,
})

describe('options', () => {
  it('migrates an old configuration, and survives the context and the store', () => {
    expect(options).toEqual({
      sourceMode: 'novel',
      dialogueMode: 'verbatim',
      style: 'native',
      duration: '30',
      segmentCount: 7,
      wuxiEnabled: false,
      contentReviewEnabled: false,
      wildCameraLevel: 'accent',
      emotionImpactLevel: 'extreme',
      wildCameraEnabled: true,
      creative: {
        version: 1,
        genre: 'comedy',
        modules: ['deadpan-whiplash-acting', 'private-chat'],
        legacyModuleAliases: ['comedy-reaction', 'guoman-emotion-swing', 'phone-chibi'],
        projectTone: '',
        characters: [{ characterId: 'c', performance: '冷\n慢' }],
      },
    })
    expect(normalizeStoryboardOptions(storyboardOptionsToContext(options))).toEqual(options)
    expect(parseStoryboardOptionsSnapshot(JSON.parse(JSON.stringify(options)))).toEqual(options)
    expect(parseStoryboardCreativeConfig(options.creative)).toEqual(options.creative)
  })

  it('gives an old snapshot its emotion level', () => {
    expect(parseStoryboardOptionsSnapshot({ creative: oldCreative, ...defaults })?.emotionImpactLevel).toBe('extreme')
  })

  it.each([
    { extra: 1 },
    { style: undefined },
    { segmentCount: '5' },
    { duration: 30 },
    { creative: null },
    { creative: { ...oldCreative, extra: 1 } },
  ])('refuses a snapshot with %j', (change) =>
    expect(parseStoryboardOptionsSnapshot({ ...defaults, ...change })).toBeUndefined(),
  )

  it.each([
    [{ scriptSplitStoryboardSegmentCount: 2.5 }, '片段数量无效'],
    [{ scriptSplitStoryboardSegmentCount: true }, '片段数量无效'],
    [{ scriptSplitScreenplayDialogueMode: 'free' }, '自动分镜台词模式选项无效'],
    [{ scriptSplitStoryboardAspectRatio: '4:3' }, '自动分镜目标画幅选项无效'],
  ])('refuses the context %j', (context, message) => {
    expect(() => normalizeStoryboardOptions(context)).toThrow(message)
  })

  it.each([
    [[], '题材模块配置无效'],
    [{ version: 2 }, '版本不兼容'],
    [{ genre: 'opera' }, '分镜题材无效'],
    [{ modules: ['constructor'] }, '表现模块无效'],
    [{ legacyModuleAliases: ['no-gore'] }, '迁移来源无效'],
    [{ characters: null }, '人物表演配置无效'],
  ])('refuses the creative configuration %j', (config, message) => {
    expect(() => normalizeStoryboardCreativeConfig(config)).toThrow(message)
    expect(parseStoryboardCreativeConfig(config)).toBeUndefined()
  })
})

it('holds plans and repair scopes to what the options allow', () => {
  const plan = {
    video: 3,
    title: ' 重\u0001逢 ',
    modules: ['emotion-impact', 'flashback', 'phone-chibi'],
    useWuxi: true,
  }
  const plans = normalizeStoryboardSegmentPlans([plan, { ...plan, title: '' }, { ...plan, video: 1000 }, 4], options)
  expect(plans).toEqual([{ video: 3, title: '重 逢', modules: ['private-chat', 'emotion-impact'], useWuxi: false }])
  expect(normalizeStoryboardSegmentPlans(plans, options)).toEqual(plans)

  const scope = (id: string) =>
    normalizeStoryboardSegmentRepairScope({ modules: [id], useWuxi: false }, options).modules
  expect(scope('private-chat')).toEqual(['private-chat'])
  expect(scope('flashback')).toEqual(['deadpan-whiplash-acting', 'private-chat', 'emotion-impact'])
})

it('keeps the sound parts of a messy report and drops old dialogue estimates, also the second time', () => {
  const issue = {
    origin: 'model',
    message: '道具换手',
    outputQuote: ' 左手 ',
    confidence: 'sure',
    shotIds: ['01-01', 2],
  }
  const report = normalizeStoryboardSoftCheckReport({
    version: 1,
    status: 'completed',
    elapsedMs: -3,
    initialIssueCount: 250,
    reviewerRoutes: [{ phase: 'x', modelKey: 'm' }],
    checks: [
      { id: 'budget', status: 'checked' },
      { id: 'source', status: 'checked', summary: '台词每秒5字' },
    ],
    issues: [issue, { ...issue, origin: 'user' }, { ...issue, message: '台词说不完' }],
  })
  expect(report).toMatchObject({
    status: 'incomplete',
    elapsedMs: 0,
    initialIssueCount: 100,
    reviewerRoutes: [],
    checks: [{ id: 'source', status: 'uncertain', summary: '已排除旧台词估算，该项需重新复核。' }],
    issues: [{ outputQuote: ' 左手 ', confidence: 'medium', shotIds: ['01-01'] }],
  })
  expect(normalizeStoryboardSoftCheckReport(report)).toEqual(report)
  expect(normalizeStoryboardSoftCheckReport({ ...report, version: 2 })).toBeUndefined()
})

it('knows a soft-check task only when both phase keys agree', () => {
  const context = { scriptSplitMode: 'skill-native', scriptSplitPhase: 'storyboard-soft-review' }
  const inPhase = (phase: string) =>
    isStoryboardSoftCheckTask({
      task: 'short-drama-script-split',
      context: { ...context, scriptSplitSoftCheckPhase: phase },
    })
  expect([inPhase('review'), inPhase('verify')]).toEqual([true, false])
})

it.each([
  ['1.15.0', true],
  ['v1.100.0', true],
  ['1.16.0-beta.1', true],
  ['1.16.0-beta.01', false],
  ['1.15.0-beta', false],
  ['1.14.99', false],
  [undefined, false],
])('skill version %s reaches 1.15.0: %s', (version, expected) => {
  expect(isStoryboardSkillContentVersionAtLeast(version, '1.15.0')).toBe(expected)
})
