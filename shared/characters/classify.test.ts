import { NON_HUMAN_CHARACTER_ASSET_SHEET_PROMPT } from '@shared/visual-style/character-prompts'
import { expect, test } from 'vitest'
import { buildCharacterAppearanceEditPrompt } from './appearance-prompts'
import { tagsWithForm } from './asked-form'
import { inferCharacterAssetKind } from './asset-kind'
import { resolveCharacterAppearanceAttractivenessLevel } from './attractiveness'
import { formatCharacterDossier, hasCompleteCharacterDossier } from './dossier'
import {
  inferCharacterEntityForm,
  inferCharacterVisualForm,
  kindInClause,
  OF_SOMEBODY_ELSE,
  SIGNS_OF_A_PERSON,
} from './form'
import { traitsMissingInLook } from './stated-traits'

test.each([
  [{ name: '路人甲', role: '群演' }, 'individual'],
  [{ name: '青云宗弟子乙' }, 'individual'],
  [{ name: '围观群众' }, 'crowd'],
  [{ name: '围观群众', assetKind: 'individual' }, 'individual'],
  [{ name: '王大锤（保安）', assetKind: 'crowd' }, 'crowd'],
  [{ name: '林冲（群）', assetKind: 'individual' }, 'crowd'],
  [{ name: '三长老' }, 'individual'],
  [{ name: '三名长老' }, 'crowd'],
  [{ name: '周兄弟' }, 'individual'],
  [{ name: '周家兄弟' }, 'crowd'],
  [{ name: '师徒四人' }, 'crowd'],
  [{ name: '夫妻店老板' }, 'individual'],
  [{ name: '人群中的男人' }, 'individual'],
  [{ name: '村民', tags: ['村民若干'] }, 'crowd'],
  [{ name: '村民', role: '老村长' }, 'individual'],
  [{ name: '弟子们' }, 'crowd'],
  [{ name: '数十名村民' }, 'crowd'],
  [{ name: '夜家的三个儿子' }, 'crowd'],
  [{ name: '圍觀群眾' }, 'crowd'],
  [{ name: '张三和李四' }, 'crowd'],
  [{ name: '李和平' }, 'individual'],
  [{ name: `${'长'.repeat(23)}和尚` }, 'individual'],
])('%j is drawn as %s', (input, kind) => {
  expect(inferCharacterAssetKind(input)).toBe(kind)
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
  [{ name: '沈砚', appearanceDescription: '月白长袍，袖口绣着展翅的仙鹤' }, 'human', 'human'],
  [{ name: '龙哥', appearanceDescription: '光头，左臂纹着一条巨龙，右臂白虎' }, 'human', 'unknown'],
  [{ name: '白狐', role: '杀手', appearanceDescription: '二十五岁，黑色皮衣' }, 'human', 'human'],
  [{ name: '老狗', description: '退休刑警，喜欢喝酒' }, 'human', 'human'],
  [{ name: '阿狸', appearanceDescription: '通体雪白，尾巴蓬松的狐狸' }, 'non-human', 'animal'],
  [{ name: '白狐', appearanceDescription: '通体雪白，九条尾巴' }, 'non-human', 'animal'],
  [{ name: '阿蛮', role: '灵兽宗弟子', description: '身边跟着一只白狐' }, 'human', 'human'],
  [{ name: '小狗', description: '邻家小孩，总跟在林晚身后' }, 'human', 'human'],
  [{ name: '老虎', description: '码头上的打手头子' }, 'human', 'human'],
  [{ name: '小猴子', role: '客栈伙计' }, 'human', 'human'],
  [{ name: '团子', role: '女主的猫' }, 'non-human', 'animal'],
  [{ name: '团子', role: '主播的宠物狗' }, 'non-human', 'animal'],
  [{ name: '可乐', description: '邻居家的柯基' }, 'non-human', 'animal'],
  [{ name: '雪球', description: '被女主救下的白狐' }, 'non-human', 'animal'],
  [{ name: '团子', description: '橘猫团子，贪吃' }, 'non-human', 'animal'],
  [{ name: '吞天蟒', role: '反派', description: '万年妖兽吞天蟒，盘踞在黑水潭' }, 'non-human', 'nonhuman'],
  [{ name: '机器人小七', description: '负责照顾男主起居' }, 'non-human', 'nonhuman'],
  [{ name: '机器人博士', description: '造了一辈子机器' }, 'human', 'unknown'],
  [{ name: '老虎张三', description: '码头一霸' }, 'human', 'unknown'],
  [{ name: '黑豹', description: '特种兵，代号黑豹' }, 'human', 'human'],
  [{ name: '老猫', description: '码头线人老猫，总叼着烟' }, 'human', 'human'],
  [{ name: '墨渊', role: '反派', description: '魔龙，千年前被封印于深渊' }, 'non-human', 'nonhuman'],
  [{ name: '阿烈', description: '曾屠巨龙，世代守护神龙' }, 'human', 'unknown'],
  [{ name: '豆豆', appearanceDescription: '一只巴掌大的小刺猬，戴圆框眼镜，围着围裙' }, 'non-human', 'animal'],
  [{ name: '嘟嘟', description: '一列会说话的小火车' }, 'non-human', 'nonhuman'],
  [{ name: '豆豆', role: '邻居', description: '一只胆小的小刺猬' }, 'non-human', 'animal'],
  [{ name: '姜宁', role: '同事', description: '一只单身狗，二十八岁的程序员' }, 'human', 'human'],
  [{ name: '沈放', role: '男主', description: '一头倔驴，谁劝都没用' }, 'human', 'human'],
  [{ name: '阿宁', description: '一头银发，养着一只猫', appearanceDescription: '一条腿短一截' }, 'human', 'human'],
  [{ name: '豆豆', description: '豆豆是一只胆小的小刺猬' }, 'non-human', 'animal'],
  [{ name: '团子', description: '【身份】林晚养的橘猫\n\n【性格】贪吃' }, 'non-human', 'animal'],
  [{ name: '阮平', description: '一条好汉，住在水边，一条小船代步' }, 'human', 'unknown'],
  [{ name: '阿烬', appearanceDescription: '四足着地，背生黑鳞' }, 'non-human', 'nonhuman'],
  [{ name: '阿烬', appearanceDescription: '猎豹体型，金色斑纹' }, 'non-human', 'animal'],
  [{ name: '黑豹', role: '杀手组织二号' }, 'human', 'human'],
  [{ name: '噬魂兽' }, 'non-human', 'nonhuman'],
  [{ name: '旺财' }, 'non-human', 'nonhuman'],
])('%j is drawn as %s and registered as %s', (input, visual, entity) => {
  expect(inferCharacterVisualForm(input)).toBe(visual)
  expect(inferCharacterEntityForm(input)).toBe(entity)
})

test.each(OF_SOMEBODY_ELSE)('“$says” makes nobody a creature, by one form alone', (sign) => {
  expect(OF_SOMEBODY_ELSE.filter((one) => !kindInClause(sign.says, [one]))).toEqual([sign])
})

test.each(SIGNS_OF_A_PERSON)('“$says” shows a person, by one form alone', (sign) => {
  expect(SIGNS_OF_A_PERSON.filter(({ form }) => form.test(sign.says))).toEqual([sign])
  expect(inferCharacterVisualForm({ name: '白狐', description: sign.says })).toBe('human')
})

test.each([
  [{ role: '林晚的外甥', description: '男孩，五岁' }, '性别：男；年龄：五岁'],
  [{ description: '侯府嫡女，十六岁。' }, '性别：女；年龄：十六岁'],
  [{ description: '【身份】镇上的木匠\n\n【外貌】男性，三十岁上下' }, '性别：男；年龄：三十岁上下'],
  [{ role: '男弟子', description: '师承女扮男装的剑圣' }, '性别：男'],
  [{ description: '皇帝最宠爱的贵妃' }, '性别：女'],
  [{ description: '伪装成富家千金' }, ''],
  [{ appearanceDescription: '瘦小，羊角辫', ageProfile: { ageDescription: '二十四岁', hasGrownUp: true } }, ''],
  [
    { appearanceDescription: '十九岁少女，长发', ageProfile: { ageDescription: '四十二岁', isAuthors: true } },
    '年龄：四十二岁（外型描述里的年龄与此不同时，以此为准）',
  ],
  [{ appearanceDescription: '八岁女童', ageProfile: { ageDescription: '二十四岁', isAuthors: true } }, ''],
  [{ role: '顾总的妻子', description: '苏念的姐姐' }, '性别：女'],
  [{ description: '女杀手', appearanceDescription: '二十岁的少女，黑衣' }, ''],
  [{ description: '琴师', defaultVoiceProfile: { description: '清冷女声，语速慢' } }, '性别：女'],
  [{ role: '男主', appearanceDescription: '黑色西装，身后跟着两名女保镖' }, '性别：男'],
  [{ description: '琴师，女', appearanceDescription: '男式腕表，二十岁' }, '性别：女'],
  [{ role: '猎户', description: '落魄剑客，五岁丧母，寻找失踪的妹妹' }, ''],
  [{ role: '校草', description: '暗恋女主，膝下无儿女' }, ''],
  [{ role: '灵宠', description: '陆沉捡回的九尾狐幼崽' }, '物种：九尾狐幼崽'],
  [{ name: '吞天蟒', description: '万年妖兽吞天蟒' }, '物种：万年妖兽吞天蟒'],
  [{ name: '噬金鼠', role: '主角的灵宠' }, '物种：灵宠噬金鼠'],
  [{ name: '团子', description: '林晚养的橘猫', appearanceDescription: '一只橘猫' }, ''],
  [{ role: '灵宠', description: '沈渡的灵宠，一只玄猫' }, '物种：玄猫'],
  [{ role: '秦昭的坐骑', description: '跟着秦昭从北境杀到京城' }, '物种：坐骑，跟着秦昭从北境杀到京城'],
  [{ description: '小刺猬，胆小', characterTags: ['角色形态:animal'] }, '物种：小刺猬，胆小'],
  [
    {
      description: '西海龙王之子，吞了唐僧的马',
      appearanceDescription: '一条银白长龙',
      characterTags: ['角色形态:nonhuman'],
    },
    '',
  ],
])('beside its look, a picture of %j is told: %s', (subject, traits) => {
  expect(traitsMissingInLook(subject)).toBe(traits)
})

test.each([
  ['animal', ['角色形态:animal', '胆小']],
  ['非人类', ['角色形态:nonhuman', '胆小']],
  ['', ['胆小', '角色形态:human']],
])('a character that an answer calls %j is tagged %j', (form, tags) => {
  expect(tagsWithForm(['胆小', '角色形态:human'], form)).toEqual(tags)
})

test.each([
  [{ characterRole: '女主' }, 5],
  [{ characterTags: ['主角团'] }, 4],
  [{ characterRole: '配角', characterDescription: '主角的邻居' }, 4],
  [{ characterRole: '反派', characterTags: ['猥琐'] }, 4],
  [{ characterRole: '男主', userAppearanceRequirement: '明确要求丑化' }, 1],
  [{ characterRole: '路人' }, 3],
  [{ characterRole: '配角', characterDescription: '替路人出头，打跑了猥琐的店主' }, 4],
  [{ characterRole: '女主人公' }, 5],
  [{ characterRole: '路人，女主播' }, 3],
  [{ characterRole: '普通人，女主角的邻居' }, 3],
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

test('another look gets the costume rule if it is a person, and no copy of the base look', () => {
  const person = buildCharacterAppearanceEditPrompt({ name: '礼服', deltaDescription: ' ' }).split('\n')
  expect(person[4]).toMatch(/^服装设计硬约束/)
  expect(person.slice(5, -1)).toEqual(['目标状态：礼服'])

  const look = '二十六岁，长直发，牛仔裤'
  for (const [character, base] of [
    [{ appearanceDescription: look }, {}],
    [{}, { stableTraits: look }],
  ] as const) {
    const child = { stableTraits: look, deltaDescription: '八岁' }
    expect(buildCharacterAppearanceEditPrompt(child, character, base)).not.toContain(look)
  }

  const beast = buildCharacterAppearanceEditPrompt({ stableTraits: '九尾狐，通体雪白' }, { name: '阿离' }).split('\n')
  expect(beast[0]).toContain('非人角色')
  expect(beast[4]).toBe('')
})

test('the background of the non-human sheet can be swapped by its one phrase', () => {
  expect(NON_HUMAN_CHARACTER_ASSET_SHEET_PROMPT.match(/纯白色无缝背景|纯白背景/g)).toEqual(['纯白色无缝背景'])
})
