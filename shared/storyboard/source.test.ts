import type { ChapterParallelDocument } from '@shared/chapters/types'
import { normalizeCharacterAgeProfile } from '@shared/characters/age-profile'
import { normalizeCharacterVoiceProfile } from '@shared/characters/voice-profile'
import { aCharacter, aParallelDocument } from '@shared/testing/builders'
import { describe, expect, it } from 'vitest'
import { assertStoryboardRuntimeCompatible, STORYBOARD_OPTIONS_CONTRACT } from './catalog'
import { normalizeStoryboardCreativeConfig } from './creative-config'
import { extractScreenplayDialogue } from './screenplay-dialogue'
import {
  buildScreenplayStoryboardPlan,
  buildScreenplayStoryboardRules,
  extractStoryboardScreenplayDialogue,
  getStoryboardScreenplayBudget,
} from './screenplay-plan'
import { assertSkillSupports45Seconds, assertSkillSupportsActingLongTake } from './skill-version'
import { buildStoryboardCharacterContext, latestAutomaticStoryboardDocument } from './source-context'
import { buildRecoveryCopy, buildStagedSkillCheckpoint } from './split-notices'

const words = (count: number) => '字'.repeat(count)

describe('screenplay dialogue', () => {
  it('numbers what is spoken and nothing else', () => {
    const source = [
      '第1集：重逢',
      '人物：林晚、苏然',
      '林晚（看表：三点）：（冷笑）“你来了”',
      '1-2 客厅 夜 内',
      '苏然：（沉默）',
      '△ 屏幕上写着：再见',
      '苏然（OS）：我来了',
      '“还带了伞”',
      '【黑屏】',
      '【系统提示：三年后】',
      '雨停了。',
      '- Mary Ann: hi',
      '转场。',
      '空镜：江面',
      '',
      '旁人散去。',
      '林晚：走',
      '第一集完',
    ].join('\r\n')
    expect(extractScreenplayDialogue(source)).toEqual([
      { id: 'D01', speaker: '林晚', text: '你来了', line: 3, charCount: 3 },
      { id: 'D02', speaker: '苏然（OS）', text: '我来了\n“还带了伞”', line: 7, charCount: 7 },
      { id: 'D03', speaker: 'Mary Ann', text: 'hi', line: 12, charCount: 2 },
      { id: 'D04', speaker: '林晚', text: '走', line: 17, charCount: 1 },
    ])
  })

  it('reads a numbered line and the manner of speaking', () => {
    const turns = extractScreenplayDialogue(
      '1. 周叔：等等！\n2、林晚 怒道：走。\n3. 时间：三年后\n标牌：禁止入内\n付费点：门开\n【系统】：叮\nVO：一刷就亮。\n（合唱）：啦啦啦\n？？？：谁？\nO’Brien：我。',
    )
    expect(turns.map(({ speaker, text }) => [speaker, text])).toEqual([
      ['周叔', '等等！'],
      ['林晚', '走。'],
      ['系统', '叮'],
      ['VO', '一刷就亮。'],
      ['（合唱）', '啦啦啦'],
      ['？？？', '谁？'],
      ['O’Brien', '我。'],
    ])
  })

  it('has nobody say the fields above the first scene, but all who speak once in a scene', () => {
    const script =
      '集数：第3集\n前情提要：三年前，沈砚骗走了公司。\n林晚（OS）：我回来了。\n3-1 日 内 林家客厅\n林晚：你来了。\n快递员：您的外卖。'
    const speakers = ['林晚（OS）', '林晚', '快递员']
    expect(extractScreenplayDialogue(script).map(({ speaker }) => speaker)).toEqual(speakers)
    // A cold open has no heading, and those who speak there come back.
    expect(extractScreenplayDialogue('林晚：我回来了。\n3-1 日 内 客厅\n林晚：早。')).toHaveLength(2)
    // Without scenes nothing tells a field from a speech.
    expect(extractScreenplayDialogue('快递员：您的外卖。\n林晚：谢谢。')).toHaveLength(2)
  })

  it('takes no plain line for speech where actions are not marked', () => {
    const script =
      '林晚：走吧。\n她推开门。\n林晚：放手！\n我说放手！\n这些年，你去了哪里？\n周叔：我有两件事。\n第一，上船。\n第二，别回头。\n周叔：“快走。\n别回头。”\n他倒下。\n林晚：“等等。\n她追上去。\n林晚：（念信）\n见字如面。\n勿念。'
    const texts = extractScreenplayDialogue(script).map(({ text }) => text)
    // Unless only somebody who speaks would say it, or it stands below its speaker.
    expect(texts).toEqual([
      '走吧。',
      '放手！\n我说放手！\n这些年，你去了哪里？',
      '我有两件事。\n第一，上船。\n第二，别回头。',
      '快走。\n别回头。',
      '“等等。',
      '见字如面。\n勿念。',
    ])
  })

  it.each([
    ['雨夜。\n“谁？”', {}, '剧本模式第2行台词缺少说话人'],
    ['门开了。他说：走', {}, '剧本模式第1行说话人格式无法识别'],
    ['雨下了一夜。', {}, '原词模式未识别到台词'],
    ['甲：好', { segmentCount: '2.5' }, '分片段数量必须是大于 0 的整数'],
  ])('refuses "%s"', (source, more, message) => {
    expect(() => buildScreenplayStoryboardPlan(source, { duration: '30', ...more })).toThrow(message)
  })

  it.each([
    ['15', 'classic', [45, 45, 32, 32, 30, 30]],
    ['20', 'fast-cut', [60, 60, 45, 45, 40, 40]],
    ['30', 'classic', [90, 90, 65, 65, 60, 60]],
    ['45', 'classic', [135, 135, 97, 97, 90, 90]],
    ['15', 'acting-long-take', [63, 45, 45, 45, 30, 30]],
    ['20', 'acting-long-take', [84, 60, 60, 60, 40, 40]],
    ['30', 'acting-long-take', [126, 90, 90, 90, 60, 60]],
    ['45', 'acting-long-take', [189, 135, 135, 135, 90, 90]],
  ] as const)('budgets %s seconds of %s', (duration, shotPacing, budgets) => {
    const creative = normalizeStoryboardCreativeConfig({ modules: ['pixel-game'] })
    const found = [{}, { creative }, { wuxiEnabled: true }].map((more) =>
      getStoryboardScreenplayBudget({ duration, shotPacing, ...more }),
    )
    expect(found.flatMap((budget) => [budget.estimateBudget, budget.planningBudget])).toEqual(budgets)
  })

  it.each([
    [words(135), [135]],
    [words(136), [68, 68]],
    [`${words(80)}，${words(220)}`, [80, 110, 110]],
    [`${words(100)}（停，顿）${words(200)}`, [100, 100, 100]],
  ])('cuts a long turn only at 45 seconds, evenly or at a pause (%#)', (speech, counts) => {
    const turns = extractStoryboardScreenplayDialogue(`甲：${speech}`, { duration: '45' })
    expect(turns.map(({ id, charCount }) => [id, charCount])).toEqual(counts.map((n, at) => [`D0${at + 1}`, n]))
    expect(turns.map(({ text }) => text).join('')).toBe(speech)
    expect(extractStoryboardScreenplayDialogue(`甲：${speech}`, { duration: '30' })).toHaveLength(1)
  })

  it('evens out the buckets of 45-second segments', () => {
    const source = [70, 30, 30, 20].map((count) => `甲：${words(count)}`).join('\n')
    const plan = buildScreenplayStoryboardPlan(source, { duration: '45', segmentCount: 'unlimited' })
    expect(plan.dialogueBuckets.map(({ slices }) => slices.map(({ id }) => id).join())).toEqual(['D01', 'D02,D03,D04'])
    expect(plan.estimatedSegmentCount).toBe(2)
    expect(buildScreenplayStoryboardRules(plan, '30', 'fast-cut')[0]).toMatch(/^- 【剧本模式·原词模式】.*8–18 镜/)
  })
})

describe('what a split starts from', () => {
  it('is the newest finished storyboard of the duration and model', () => {
    const made = (
      id: string,
      updatedAt: string,
      more: Partial<ChapterParallelDocument> = {},
    ): ChapterParallelDocument => ({
      ...aParallelDocument({ chapterId: 'c', skillId: 'storyboard-shots', storyboardDuration: '30', modelKey: 'm' }),
      id,
      updatedAt,
      ...more,
    })
    const others = [
      made('checkpoint', '5', { content: buildStagedSkillCheckpoint('甲') }),
      made('recovery', '6', { content: buildRecoveryCopy('甲') }),
      made('long', '7', { storyboardDuration: '45' }),
      made('no model', '8', { modelKey: '' }),
    ]
    const all = [made('old', '1'), made('new', '', { generatedAt: '2' }), made('as new', '2'), ...others]
    expect(latestAutomaticStoryboardDocument(all, 'c', '30', ' m ')?.id).toBe('new')
    expect(latestAutomaticStoryboardDocument(others, 'c', '30', 'm')?.id).toBe('checkpoint')
    expect(latestAutomaticStoryboardDocument(all, 'c', '30', ' ')).toBeUndefined()
  })

  it("is the episode's characters and the relations among them", () => {
    const identityAnchors = { ...aCharacter().identityAnchors, temperament: '清冷' }
    const defaultVoiceProfile = normalizeCharacterVoiceProfile({ description: '沙哑，语速慢' })
    const ageProfile = normalizeCharacterAgeProfile({
      ...{ ageDescription: '二十四岁', basis: 'explicit' },
      evidence: [{ chapterTitle: '第30集', snippet: '她二十四岁了。' }],
    })
    const context = buildStoryboardCharacterContext({
      episodeCharacterIds: ['乙', '甲'],
      creative: normalizeStoryboardCreativeConfig({ characters: [{ characterId: '乙', performance: '话少' }] }),
      characters: ['甲', '乙', '丙'].map((id) =>
        aCharacter({ id, name: `小${id}`, identityAnchors, defaultVoiceProfile, ageProfile }),
      ),
      relationships: ['乙', '丙'].map((to) => ({
        fromCharacterId: '甲',
        toCharacterId: to,
        type: '友',
        description: '',
      })),
    })
    expect(context.characters.map(({ performance }) => performance)).toEqual(['清冷', '话少'])
    expect(context.characters[0]?.age.description).toBe('二十四岁（写到《第30集》时）')
    expect(context.characters[0]?.voice.baselineTone).toBe('沙哑，语速慢')
    expect(context.relationships).toEqual([{ from: '小甲', to: '小乙', type: '友', description: '' }])
  })

  it('is a host of the same version and a skill that is new enough', () => {
    assertStoryboardRuntimeCompatible(STORYBOARD_OPTIONS_CONTRACT)
    assertSkillSupportsActingLongTake('1.15.0')
    expect(() => assertStoryboardRuntimeCompatible(undefined)).toThrow('版本不同步')
    expect(() => assertSkillSupportsActingLongTake('1.14.0')).toThrow('演技长镜需要自动分镜 Skill v1.15.0 或更高版本')
    expect(() => assertSkillSupports45Seconds('1.15.0')).toThrow('45 秒分镜需要自动分镜 Skill v1.16.0 或更高版本')
  })
})
