import { expect, test } from 'vitest'
import { buildCharacterAppearanceEditPrompt, NON_HUMAN_CHARACTER_ASSET_SHEET_PROMPT } from './appearance-prompts'
import { inferCharacterAssetKind, normalizeExtractedCharacterAssetKind } from './asset-kind'
import { resolveCharacterAppearanceAttractivenessLevel } from './attractiveness'
import { formatCharacterDossier, hasCompleteCharacterDossier } from './dossier'
import { inferCharacterEntityForm, inferCharacterVisualForm } from './form'

test.each([
  [{ name: '路人甲', role: '群演' }, 'individual', 'individual'],
  [{ name: '青云宗弟子乙', assetKind: 'crowd' }, 'crowd', 'individual'],
  [{ name: '围观群众', assetKind: 'individual' }, 'individual', 'crowd'],
  [{ name: '林冲（群）', assetKind: 'individual' }, 'crowd', 'crowd'],
  [{ name: '王大锤（保安）', assetKind: 'crowd' }, 'crowd', 'individual'],
  [{ name: '村民（若干）', assetKind: 'crowd' }, 'crowd', 'crowd'],
  [{ name: '村民', tags: ['村民若干'] }, 'crowd', 'crowd'],
  [{ name: '村民', role: '老村长' }, 'individual', 'individual'],
  [{ name: '弟子们' }, 'crowd', 'crowd'],
  [{ name: '数十名村民' }, 'crowd', 'crowd'],
  [{ name: '夜家的三个儿子' }, 'crowd', 'crowd'],
  [{ name: '圍觀群眾' }, 'crowd', 'crowd'],
  [{ name: '张三和李四' }, 'crowd', 'crowd'],
  [{ name: '李和平' }, 'individual', 'individual'],
  [{ name: `${'长'.repeat(23)}和尚` }, 'individual', 'individual'],
])('%j is inferred as %s and extracted as %s', (input, inferred, extracted) => {
  expect(inferCharacterAssetKind(input)).toBe(inferred)
  expect(normalizeExtractedCharacterAssetKind(input)).toBe(extracted)
})

test.each([
  [{}, 'human', 'unknown'],
  [{ name: '林晚', characterForm: 'Animal' }, 'non-human', 'animal'],
  [{ name: '噬魂兽', characterTags: '角色形态：human' }, 'human', 'human'],
  [{ name: '林晚', characterTags: ['角色形态:human', '角色形态:animal'] }, 'human', 'unknown'],
  [{ name: '噬魂兽', description: '盘踞深渊的上古凶兽' }, 'non-human', 'nonhuman'],
  [{ name: '团子', role: '女主的宠物', description: '一只橘猫' }, 'non-human', 'animal'],
  [{ name: '小白', role: '男主的灵兽' }, 'non-human', 'nonhuman'],
  [{ name: '湯圓', role: '女主的寵物', description: '一隻白貓' }, 'non-human', 'animal'],
  [{ name: '老周', role: '猎户', description: '猎犬从不离身' }, 'human', 'human'],
  [{ name: '马小龙', role: '总裁', appearanceDescription: '虎背熊腰，狐狸眼，山羊胡' }, 'human', 'human'],
  [{ name: '苏然', role: '配角', description: '少女，喜欢小动物，曾被妖兽所伤' }, 'human', 'human'],
  [{ name: '赵衡', role: '傀儡皇帝', appearanceDescription: '眼神像一只受惊的兔子' }, 'human', 'human'],
])('%j is drawn as %s and registered as %s', (input, visual, entity) => {
  expect(inferCharacterVisualForm(input)).toBe(visual)
  expect(inferCharacterEntityForm(input)).toBe(entity)
})

test.each([
  [{ characterRole: '女主' }, 5],
  [{ characterTags: ['主角团'] }, 4],
  [{ characterRole: '配角', characterDescription: '主角的邻居' }, 4],
  [{ characterRole: '反派', characterTags: ['猥琐'] }, 4],
  [{ characterRole: '男主', userAppearanceRequirement: '明确要求丑化' }, 1],
  [{ characterRole: '路人' }, 3],
])('%j aims at attractiveness %i', (input, level) => {
  expect(resolveCharacterAppearanceAttractivenessLevel(input).level).toBe(level)
})

test('a dossier is completed from what the description and the other fields say', () => {
  const dossier = formatCharacterDossier({
    description: '落魄剑客【性格】急躁【外貌】',
    role: '配角',
    appearance: '瘦高',
  })
  expect(dossier).toBe(
    '【身份】落魄剑客\n\n【外貌】瘦高\n\n【性格】急躁\n\n【能力】所选范围未交代。\n\n【说话方式】所选范围未交代。',
  )
  expect(hasCompleteCharacterDossier(dossier)).toBe(true)

  const traditional = dossier.replaceAll('说话方式', '說話方式').replaceAll('所选范围', '所選範圍')
  expect(formatCharacterDossier({ description: traditional })).toBe(dossier)

  const inline = dossier.replaceAll('\n', '')
  expect(formatCharacterDossier({ description: inline })).toBe(inline)
  for (const broken of [inline, `${dossier}\n【备注】无`, dossier.replace('瘦高', ' ')]) {
    expect(hasCompleteCharacterDossier(broken)).toBe(false)
  }
})

test('only a person gets the costume rule, and a look may be all that tells the form', () => {
  const person = buildCharacterAppearanceEditPrompt({ name: '礼服', deltaDescription: ' ' }).split('\n')
  expect(person[4]).toMatch(/^服装设计硬约束/)
  expect(person.slice(5, -1)).toEqual(['目标状态：礼服'])

  const beast = buildCharacterAppearanceEditPrompt({ stableTraits: '九尾狐，通体雪白' }, { name: '阿离' }).split('\n')
  expect(beast[0]).toContain('非人角色')
  expect(beast[4]).toBe('')
})

test('the background of the non-human sheet can be swapped by its one phrase', () => {
  expect(NON_HUMAN_CHARACTER_ASSET_SHEET_PROMPT.match(/纯白色无缝背景|纯白背景/g)).toEqual(['纯白色无缝背景'])
})
