import { normalizeCharacterAgeProfile } from '@shared/characters/age-profile'
import { buildLegacyBaseAppearance } from '@shared/characters/appearance'
import {
  completedAppearance,
  hasCompleteAppearance,
  resolveCharacterBatchTargetIds,
} from '@shared/characters/appearance-review'
import { characterAgeProfileLabel } from '@shared/characters/labels'
import { normalizeCharacterVoiceReference } from '@shared/characters/voice-reference'
import { aCharacter } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { characterListRows, characterSearchTexts } from './character-rows'
import { summarizeValidation } from './compliance/compliance'
import {
  buildCharacterFormPayload,
  characterFormOf,
  chooseLifeStage,
  hasFormerDescription,
} from './editor/character-form'
import { buildEffectiveCharacterVoiceDescription, findSpeech, normalizeVoiceSample } from './voices/voice-sample'

const image = (name: string) => `assets/projects/p1/characters/lin/${name}.png`
const base = buildLegacyBaseAppearance({ characterId: 'lin' })
const winter = {
  ...base,
  id: 'winter',
  name: '冬装',
  isBase: false,
  evidence: [{ chapterId: 'c9', chapterTitle: '雪夜', sceneRef: '', snippet: '她裹紧了斗篷' }],
}
const lin = aCharacter({ id: 'lin', name: '林晚', characterImages: [image('a')], appearanceVariants: [base, winter] })

test.each([
  ['短发，灰呢大衣', '短发，灰呢大衣', false],
  ['短发，灰呢大衣', '长辫，红呢大衣', true],
  ['', '长辫，红呢大衣', false],
])('a base picture confirmed as %s is told from a look of %s', (then, appearanceDescription, isFormer) => {
  const look = buildLegacyBaseAppearance({ characterId: 'lin', appearanceDescription: then })
  const form = characterFormOf(
    aCharacter({ appearanceDescription, appearanceVariants: [look], baseAppearanceId: look.id }),
  )
  expect(hasFormerDescription(form)).toBe(isFormer)
})

test('a form that was opened before a picture arrived keeps that picture, and never writes voices or verdicts', () => {
  const form = characterFormOf(lin)
  Object.assign(form, { firstSeenTitle: ' 雪夜 ', chapterTitles: ['夜渡', '雪夜'] })
  const payload = buildCharacterFormPayload(form, {
    ...lin,
    appearanceVariants: [base, { ...winter, images: [image('b')], drawnFrom: image('a') }],
  })
  expect(payload.appearanceVariants).toMatchObject([{ images: [] }, { images: [image('b')], drawnFrom: image('a') }])
  expect(payload.chapterTitles).toEqual(['雪夜', '夜渡'])
  expect(Object.keys(payload).filter((key) => /Images|voiceRef|Compliance|Requirement/.test(key))).toEqual([])
})

test('the form takes over how its voice was described, but not what stood in for an empty description', () => {
  const descriptionAfter = (voiceDescription: string) =>
    characterFormOf(
      aCharacter({
        id: 'lin',
        voiceReference: normalizeCharacterVoiceReference({ audioPath: 'assets/a.wav', voiceDescription }),
      }),
    ).defaultVoiceProfile.description
  const plain = aCharacter({ name: '林晚', description: '年轻的女信使' })
  const aged = aCharacter({ name: '林晚', ageProfile: normalizeCharacterAgeProfile({ ageDescription: '三十岁' }) })
  const standIns = [plain, aged].map((character) =>
    descriptionAfter(buildEffectiveCharacterVoiceDescription(character)),
  )
  expect([...standIns, descriptionAfter('低沉，略带沙哑')]).toEqual(['', '', '低沉，略带沙哑'])
})

test('a voice is told the sex and the age that only the look names', () => {
  const described = (appearanceDescription: string) =>
    buildEffectiveCharacterVoiceDescription(aCharacter({ name: '许青', appearanceDescription }))
  expect(described('女性，约24-28岁，短发')).toMatch(/^性别：女；年龄：约24-28岁；为角色/)
  expect(described('黑色长裙，男式腕表')).toMatch(/^为角色/)
})

test.each([
  ['that was read', '十六岁', '中年'],
  ['but not of one that was just typed', '四十六岁', '四十六岁'],
])('another stage of life takes the place of the age %s', (_what, shown, label) => {
  const held = aCharacter({ ageProfile: normalizeCharacterAgeProfile({ lifeStage: 'teen', ageDescription: '十六岁' }) })
  const form = characterFormOf(held)
  form.ageProfile.ageDescription = shown
  chooseLifeStage(form, 'middle-aged', held)
  expect(characterAgeProfileLabel(buildCharacterFormPayload(form, held))).toBe(label)
})

test('a line proposed for the voice follows the name; only one that the author chose is saved', () => {
  const form = characterFormOf(lin)
  expect(form.voiceSampleText).toBe('我是林晚，接下来由我来完成。')
  const lineAfter = (voiceSampleText: string) => {
    const saved = buildCharacterFormPayload({ ...form, name: '林晓', voiceSampleText })
    return [saved.defaultVoiceProfile.sampleText, characterFormOf(aCharacter(saved)).voiceSampleText]
  }
  expect(lineAfter(form.voiceSampleText)).toEqual(['', '我是林晓，接下来由我来完成。'])
  expect(lineAfter('信我一定送到。')).toEqual(Array(2).fill('信我一定送到。'))
})

test('the base appearance borrows pictures and episodes from its character; other looks do not', () => {
  const facts = (character: typeof lin) =>
    characterListRows(character).map(({ name, episodes, images }) => [name, episodes, images])
  expect(facts(lin)).toEqual([
    ['林晚', '雪夜', undefined],
    ['基础形象', '雪夜', [image('a')]],
    ['冬装', '雪夜', []],
  ])
  expect(facts({ ...lin, baseAppearanceId: '', appearanceVariants: [] })[1]).toEqual(['基础形象', '', [image('a')]])
  expect(characterSearchTexts(lin)).toContain('她裹紧了斗篷')
})

test.each([
  ['二十五岁女性，身高待设定，齐耳短发，深灰风衣，黑色皮靴。', '二十五岁女性，齐耳短发，深灰风衣，黑色皮靴。', true],
  ['二十五岁女性，齐耳短发，深灰风衣，黑色皮靴。\n配饰：待补充', '二十五岁女性，齐耳短发，深灰风衣，黑色皮靴。', true],
  ['外型待补充', '', false],
])('a paid look is kept without what only holds a place: %s', (answer, appearanceDescription, isComplete) => {
  expect(completedAppearance('', answer)).toBe(appearanceDescription)
  expect(hasCompleteAppearance({ appearanceDescription })).toBe(isComplete)
})

test('a batch that fills gaps takes whoever lacks a picture or a usable appearance', () => {
  const done = { ...lin, appearanceDescription: '二十岁的女信使，鹅蛋脸，低马尾，穿墨绿邮差制服。' }
  const characters = [
    done,
    { ...done, id: 'bare', characterImages: [] },
    { ...done, id: 'short', appearanceDescription: '年轻女子' },
    { ...done, id: 'open', appearanceDescription: `${done.appearanceDescription}鞋履待补充。` },
    { ...done, id: 'nameless', name: ' ' },
    { ...done, id: 'narrator', characterImages: [], assetEligible: false },
  ]
  expect(resolveCharacterBatchTargetIds(characters, 'missing')).toEqual(['bare', 'short', 'open'])
  expect(resolveCharacterBatchTargetIds(characters, 'all')).toEqual(['lin', 'bare', 'short', 'open'])
})

test.each([
  ['字'.repeat(30), `${'字'.repeat(20)}。`],
  ['，快走！', '快走！'],
  [
    'Smile, honey. You can’t run, and there is nobody left who would hide you.',
    'Smile, honey. You can’t run, and there is nobody left who.',
  ],
  ['等等，', '等等。'],
  [' ，。', '你好，我已经准备好了。'],
])('the sample line of %s', (typed, line) => expect(normalizeVoiceSample(typed)).toBe(line))

test.each([
  ['旁白\n @林晚：“过江吗？”她问', '林晚', '过江吗？'],
  ['林晚 :\n林晚 : 走吧', '林晚', '走吧。'],
  ['林晚：「過江嗎？」她問', '林晚', '過江嗎？'],
  ['林晚（攥紧信封）：过江', '林晚', '过江。'],
  ['林晚晴：不是她', '林晚', undefined],
  ['CLARA\n(quietly)\nI can’t stay.', 'Clara', 'I can’t stay.'],
  ['林晚：不是她\n林(.)：是我', '林(.)', '是我。'],
  ['林晚：女，二十六岁\n1-1 日 内 渡口\n林晚：过江', '林晚', '过江。'],
])('the first spoken line in %j', (text, name, line) => expect(findSpeech(text, name)?.line).toBe(line))

test.each([
  [{ a: 'active', b: 'active' }, 0, '已上传并校验全部角色图片（2 张）'],
  [{ a: 'active', b: 'processing' }, 0, '角色图片已上传：通过 1/2，仍有 1 张处理中'],
  [{ a: 'active', b: 'pending' }, 1, '角色图片校验完成：通过 1/2，失败 0 张，1 个角色未完成：断线'],
] as const)('the summary of the verdicts %j', ({ a, b }, unfinished, text) => {
  const outcome = {
    complianceByCharacter: { lin: { a: { status: a }, b: { status: b } } },
    errors: Array(unfinished).fill({ characterId: 'lin', characterName: '林晚', error: '断线' }),
  }
  expect(summarizeValidation([{ id: 'lin', images: ['a', 'b'] }], outcome).text).toBe(text)
})
