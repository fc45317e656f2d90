import { toSimplified } from '@shared/text/script'
import { isOneOf, trimmedText } from '@shared/values'
import { type CharacterTagsInput, characterTagLabels } from './tags'
import type { CharacterEntityForm, CharacterVisualForm } from './types'

// Animal words are everywhere in names and descriptions of people (马云飞, 小龙女, 狐狸眼, 虎背熊腰, 狐裘), and a person
// drawn as a beast is the worse mistake. So the lists hold whole words, and none that is also a common surname.

/** What follows an animal word when it only describes a person's looks, clothes or belongings. */
const NOT_A_LIKENESS = '(?![眼眸目眉腰步面纹皮毛裘般似一精汤肉饲园学]|图案|刺绣|头饰|发饰|玩偶|公仔|睡衣)'
/** What stands shortly before one in a comparison, or when the creature is something the character deals with. */
const NOT_AN_OBJECT =
  '(?<!(?:像|如同|宛如|犹如|好似|喜欢|喜爱|怕|讨厌|被|养|抱|牵|骑着|杀|斩|捕|捉|驯服|收服|击败|对抗|操控|召唤|救)[^，。；、,;\\n]{0,6})'

function words(...lists: string[]): RegExp {
  return new RegExp(`${NOT_AN_OBJECT}(?:${lists.join('|')})${NOT_A_LIKENESS}`)
}

const BEASTS = '妖兽|灵兽|神兽|魔兽|凶兽|异兽|仙兽|瑞兽|圣兽|巨兽|怪兽|灵宠|兽形|兽身|兽态'
const SPIRITS = '植物精怪|精怪|树精|树妖|花妖|藤妖|器灵|史莱姆'
const CONSTRUCTS = '傀儡(?!皇帝|君|政|师|术|家主)|机器人|机械兽|石像鬼|骷髅兵'
const MYTHICAL_ANIMALS = '巨龙|神龙|蛟龙|幼龙|麒麟|饕餮|貔貅|穷奇|九尾狐|独角兽'
const ANIMALS = [
  '[橘黑白花狸野家小]猫|猫咪|布偶猫|[黄黑白土野小]狗|[猎警军柴幼]犬|牧羊犬|金毛犬|哈士奇',
  '(?<!老)狐狸|[白赤灵雪]狐|[灰野雪银巨]狼|老虎|猛虎|狮子(?!座|吼)|猎豹|黑豹|[黑棕]熊|熊猫|猴子|猿猴',
  '兔子|[白野]兔|老鼠|仓鼠|松鼠|[战骏]马|毛驴|[黄水]牛|山羊(?!胡)|绵羊|野猪|梅花鹿|大象',
  '鹦鹉|乌鸦(?!嘴)|仙鹤|[老苍猎]鹰|猫头鹰|麻雀|蟒蛇|巨蟒|乌龟|青蛙|蟾蜍|鲤鱼|海豚|鲸鱼|鲨鱼|蜘蛛',
].join('|')

const NON_HUMAN_FORM_RE = words(BEASTS, SPIRITS, CONSTRUCTS, '怪物|魔物|动物|非人形|非人生物|四足')
const ANIMAL_SPECIES_RE = words(ANIMALS, MYTHICAL_ANIMALS)
const NON_HUMAN_SUFFIX_RE = /(?:[^禽]兽|魔物|精怪|巨蟒|妖[狼虎蛇蛛狐]|[狼虎蛇蛛树藤]妖|[^鹰]犬|[^馋夜懒]猫)$/
const HUMAN_ANIMAL_CONTEXT_RE =
  /[驯御]兽|兽医|猎[人户手]|屠夫|牧[民童人]|饲养|铲屎官|宠物店|动物园|[捉除斩降]妖|猎杀|斩杀|收养|收服|契约了|[养带抱牵骑][了着有]|的主人|绰号|外号|代号|人称|属相|生肖/
const HUMAN_IDENTITY_RE =
  /人类|凡人|[男女][主二配]|总裁|老板|经理|秘书|助理|保[安镖姆]|医生|护士|[老教律]师|教授|学生|警[察官]|记者|司机|商人|农[民妇]|村[民长]|猎[人户]|[驯御]兽师|修士|弟子|长老|掌门|宗主|师[父傅尊兄姐弟妹]|剑客|侠|杀手|将军|士兵|侍[卫女]|丫鬟|管家|皇[帝后子]|太[子后监]|王[爷妃]|公[主子]|千金|少[爷主]|小姐|夫人|[父母]亲|妻子|丈夫|儿子|女儿|闺蜜/
const CREATURE_ROLE_RE = new RegExp(
  `(?:${BEASTS}|${SPIRITS}|${CONSTRUCTS}|${MYTHICAL_ANIMALS}|${ANIMALS}|怪物|魔物|动物|宠物|坐骑|契约兽)(?=$|[\\s,，、/;；。(（])`,
)
const SUPERNATURAL_FORM_RE = words(
  BEASTS,
  SPIRITS,
  CONSTRUCTS,
  MYTHICAL_ANIMALS,
  '怪物|魔物|妖怪|[狐狼蛇]妖|鬼魂|幽灵|僵尸|丧尸',
)
const ANIMAL_NAME_RE = new RegExp(`^(?:旺财|来福|咪咪|[小大老]?(?:${ANIMALS}|[猫狗犬]))$`)
const ANIMAL_IDENTITY_RE = words(ANIMALS, '动物|宠物|坐骑|家畜|家禽|野兽|幼崽')

const HUMAN_BY_OWN_WORD = /本[人体][是为]人类/
const HUMAN_AGE_WORDS = /男孩|女孩|成年男性|成年女性|幼女|幼童|少年|少女|人类/
export const FORM_TAG = /^角色形态[:：](human|animal|nonhuman)$/
const KNOWN_FORMS = ['human', 'animal', 'nonhuman'] as const

export interface CharacterFormInput {
  name?: string
  role?: string
  description?: string
  appearanceDescription?: string
  characterTags?: CharacterTagsInput
  /** An explicit form wins over everything that the texts say. */
  characterForm?: string
  species?: string
}

/** The lists hold simplified characters. */
const readable = (text?: string) => toSimplified(trimmedText(text))

function lines(...texts: (string | undefined)[]): string {
  return texts.map(readable).filter(Boolean).join('\n')
}

function identityText({ role, description, characterTags, species }: CharacterFormInput): string {
  return lines(role, description, ...characterTagLabels(characterTags), species)
}

/** Form tags that contradict each other say nothing. */
function taggedForm(input: CharacterFormInput): CharacterEntityForm | undefined {
  const named = new Set(characterTagLabels(input.characterTags).map((label) => FORM_TAG.exec(toSimplified(label))?.[1]))
  const forms = KNOWN_FORMS.filter((form) => named.has(form))
  return forms.length === 1 ? forms[0] : undefined
}

function namesCreature(text: string): boolean {
  return NON_HUMAN_FORM_RE.test(text) || ANIMAL_SPECIES_RE.test(text)
}

function visualFormFromTexts(input: CharacterFormInput): CharacterVisualForm {
  const name = readable(input.name)
  const role = readable(input.role)
  if (NON_HUMAN_SUFFIX_RE.test(name) || namesCreature(lines(name, input.appearanceDescription))) return 'non-human'

  const identity = identityText(input)
  if (!namesCreature(identity)) return 'human'
  // Only the story around the character names a creature: it may be a person who keeps or hunts one.
  const hasHumanOccupation =
    HUMAN_ANIMAL_CONTEXT_RE.test(identity) ||
    HUMAN_IDENTITY_RE.test(role) ||
    HUMAN_BY_OWN_WORD.test(readable(input.description))
  return hasHumanOccupation && !CREATURE_ROLE_RE.test(role) ? 'human' : 'non-human'
}

/** Decides between the human and the non-human image prompts. */
export function inferCharacterVisualForm(input: CharacterFormInput): CharacterVisualForm {
  const explicit = trimmedText(input.characterForm).toLowerCase()
  if (isOneOf(explicit, ['animal', 'non-human', 'nonhuman', '非人', '非人类'])) return 'non-human'
  if (isOneOf(explicit, ['human', '人类', '人形'])) return 'human'

  const tagged = taggedForm(input)
  if (tagged) return tagged === 'human' ? 'human' : 'non-human'
  return visualFormFromTexts(input)
}

/** The form under which extraction registers a character. */
export function inferCharacterEntityForm(input: CharacterFormInput): CharacterEntityForm {
  const explicit = trimmedText(input.characterForm).toLowerCase()
  if (isOneOf(explicit, KNOWN_FORMS)) return explicit
  const tagged = taggedForm(input)
  if (tagged) return tagged

  const subject = lines(input.name, identityText(input), input.appearanceDescription)
  if (SUPERNATURAL_FORM_RE.test(subject)) return 'nonhuman'
  if (ANIMAL_NAME_RE.test(readable(input.name))) return 'animal'
  if (ANIMAL_IDENTITY_RE.test(subject) && inferCharacterVisualForm(input) === 'non-human') return 'animal'
  return HUMAN_IDENTITY_RE.test(subject) || HUMAN_AGE_WORDS.test(subject) ? 'human' : 'unknown'
}
