import { toSimplified } from '@shared/text/script'
import { isOneOf, trimmedText } from '@shared/values'
import { type CharacterTagsInput, characterTagLabels } from './tags'
import { CHARACTER_FORMS, type CharacterEntityForm, type CharacterVisualForm } from './types'

// Creatures are everywhere in texts about people (马云飞, 小龙女, 狐狸眼, 仙鹤 on a robe, 白狐 for a killer), and a person
// drawn as a beast is the worse mistake. So a word counts only where its clause says what somebody is: Chinese puts that
// last, as in 女主的猫 or 通体漆黑的巨蟒. 猫的主人 is a person, and who 抱着一只猫 may be anybody.

/** A creature of the last kind looks like a person. */
type Kind = 'human' | 'animal' | 'nonhuman' | 'apparition'

const ANIMALS = [
  '[橘黑白花狸野家小]猫|猫咪|布偶猫|老?[黄黑白土野小]狗|[猎警军柴幼]犬|牧羊犬|金毛犬|田园犬|哈士奇',
  '(?:宠物|流浪|看门)[猫狗犬]|(?:蓝|奶牛|三花|暹罗|加菲|波斯)猫|大[黄黑]狗|柯基|泰迪|比熊|博美|拉布拉多|萨摩耶|边牧|德牧|吉娃娃|英短|美短',
  '(?<!老)狐狸|[白赤灵雪]狐|[灰野雪银巨]狼|老虎|猛虎|狮子|[猎黑雪]豹|[黑棕]熊|熊猫|猴子|猿猴',
  '兔子|[白野]兔|老鼠|仓鼠|松鼠|[战骏]马|毛驴|[黄水]牛|山羊|绵羊|野猪|梅花鹿|大象',
  '鹦鹉|乌鸦|仙鹤|[老苍猎]鹰|猫头鹰|麻雀|神鸟|蟒蛇|巨蟒|[乌玄灵]龟|青蛙|蟾蜍|金蟾|鲤鱼|海豚|鲸鱼|鲨鱼|蜘蛛',
  '黑?猩猩|变异[狼狗犬猫虎熊蛇鼠]|动物|宠物|坐骑|家畜|家禽|野兽|幼崽',
].join('|')
const CREATURES = [
  '[妖灵神魔凶异仙瑞圣巨怪]兽|契约兽|灵宠|植物精怪|精怪|[树花藤蛇狼虎蛛]妖|妖[狼虎蛇蛛狐]|器灵|史莱姆|怪物|魔物',
  '傀儡|机器人|机械兽|石像鬼|骷髅兵|非人生物',
  '[巨神蛟幼魔恶冰骨应烛]龙|麒麟|饕餮|貔貅|穷奇|九尾狐|独角兽',
].join('|')
const APPARITIONS = '妖怪|狐妖|鬼魂|幽灵|僵尸|丧尸'
const PEOPLE = [
  '人类|凡人|[男女][主二配]|总裁|老板|经理|秘书|助理|保[安镖姆]|医生|护士|[老教律]师|教授|学生|警[察官]|记者|司机|商人',
  '农[民妇]|村[民长]|猎[人户]|[驯御]兽师|兽医|修士|弟子|长老|掌门|宗主|师[父傅尊兄姐弟妹]|剑客|侠|杀手|将军|士兵|侍[卫女]',
  '丫鬟|管家|皇[帝后子]|太[子后监]|王[爷妃]|公[主子]|千金|少[爷主]|小姐|夫人|[父母]亲|妻子|丈夫|儿子|女儿|闺蜜',
  '[刑民交特武]警|(?<!成)员|同[事学桌]|室友|邻居|主播|网红|明星|模特|[歌枪拳击]手|拳王|律师|法[医官]|厨师|导演|编剧|作家|黑客|特工|线人|卧底|雇佣兵|特种兵|混混|头目|首富',
  '[渔船车马屠]夫|厨子|伙计|跑堂|打手|头子|乞丐|强盗|土匪|小孩|孩[子童]|婴儿|弟弟|妹妹|哥哥|姐姐',
  '[男女][人子孩性]|幼[女童]|少[年女]|青年|姑娘|老[者妇]|汉子|[轻年老族的之]人',
].join('|')

const COUNTED = '[一二两三四五六七八九十几数\\d]+[只头条匹尾个群]'
const ONE_CHARACTER = `(?<=的[小大老]?|${COUNTED})(?:[猫狗犬狐狼虎豹熊蛇马驴牛羊兔鹰龟鸟猴鼠鱼]|金毛)`

/** Each form carries the words that it is there for, and no other form may know them: else one of them is needless. */
export interface Sign {
  says: string
  form: RegExp
}

const dealtWith = (words: string) => new RegExp(`(?:${words})(?!.{0,2}的(?!是))`)
/** Before a creature that belongs to somebody, or is none; 收养的猫 is the cat itself. */
export const OF_SOMEBODY_ELSE: readonly Sign[] = [
  { says: '胸前绣仙鹤', form: dealtWith('[绣印纹刺画绘雕刻镶织]') },
  { says: '出门必骑战马', form: dealtWith('[抱牵骑跨乘勒]') },
  { says: '家里养野兔', form: dealtWith('[养喂]') },
  { says: '曾杀巨蟒', form: dealtWith('[宰杀斩屠捕捉驯救]|战(?!斗)|收服|击败|对抗|操控|召唤') },
  { says: '从小怕老鼠', form: dealtWith('怕|喜[欢爱]|讨厌') },
  { says: '壮得像黑熊', form: dealtWith('[像如似犹]') },
  { says: '会变白狐', form: dealtWith('[扮化变]') },
  { says: '并非妖怪', form: dealtWith('不是|并非') },
  { says: '身后跟着一只白狐', form: new RegExp(`[着有了过](?:${COUNTED}(?![尾腿]).*)?$`) },
  { says: '肩侧一只乌鸦', form: new RegExp(`[臂背胸肩袖襟领怀旁边侧座]下?(?:${COUNTED})?$`) },
  { says: '世代守护神龙', form: /(?:守护|供奉|侍奉|封印|镇压|追随)$/ },
  { says: '宠物是白猫', form: /[兽宠骑]物?[是为：:]/ },
  { says: '外号黑熊', form: /[绰外代]号|人称|号称|名[叫为]|生肖|属相/ },
]

const BODY = '体[型态长]|身[形躯长]|[通本]体|[全浑]身|形态|外形|毛色'
const KINDS: readonly (readonly [Kind, RegExp])[] = (
  [
    ['nonhuman', CREATURES],
    ['animal', `${ANIMALS}|${ONE_CHARACTER}`],
    ['apparition', APPARITIONS],
    ['human', PEOPLE],
  ] as const
).map(([kind, words]) => [kind, new RegExp(`(?:${words})(?=$|、)|^(?:${COUNTED})?(?:${words})(?=${BODY})`)])
const WORN_OR_GROWN = '眼|手|胳膊|臂|脚|腿|耳|袖|鞋|靴|发|辫|丝|疤|痕|痣|裙|裤|巾|带'
/** So nobody counts people. No list needs to know what is counted: 一只小刺猬, 一列会说话的小火车. */
const COUNTED_AS_NO_PERSON = [
  ['animal', new RegExp(`^一[只匹头尾](?!.{0,5}(?:${WORN_OR_GROWN}|雾水))(.+)$`)],
  ['nonhuman', new RegExp(`^一[条台架辆列艘棵株团滴](?!.{0,5}(?:${WORN_OR_GROWN}|命|心|汉|气|光棍))(.+)$`)],
] as const
const BEASTLY_BODY = /非人形|四足着地/

const CLAUSE_ENDS = /[，；,;()（）/|\s]+/
const QUOTATION_MARKS = /[“”"‘’「」『』]/g

const PET_NAME = /(?:[^禽]兽|[^鹰]犬|[^馋夜懒]猫)$|^(?:旺财|来福|咪咪|[小大老]?[猫狗])$/
/** 机器人小七 and 橘猫团子 are named after what they are; 老虎张三, 麒麟阁主 and 宠物店长 are people. */
const NAMED_AFTER_SPECIES =
  /^([橘花狸]猫|[警军猎]犬|[土黄]狗|宠物[猫狗]|.{0,4}机器人|机械兽|[灵神妖凶魔]兽|灵宠|战马|鹦鹉|仓鼠)[^宗门阁堂]+(?<![主长师员客士人众徒男女哥姐爷叔])$/
/** Of somebody with the name of a creature. */
export const SIGNS_OF_A_PERSON: readonly Sign[] = [
  { says: '绰号镇关西', form: /[绰外代]号|人称/ },
  { says: '年约十九岁', form: /[\d一二三四五六七八九十]岁/ },
  { says: '黑色皮衣', form: /[衣袍衫裙裤靴鞋]|西装|外套/ },
  { says: '一头短发', form: /[短长黑白银卷]发/ },
  { says: '男，沉默寡言', form: /[男女](?![主二配])/ },
]
const PERSON = new RegExp(PEOPLE)

const FORM_TAG = /^角色形态[:：](human|animal|nonhuman)$/
export const isFormTag = (label: string) => FORM_TAG.test(label)
export const formTag = (form: string) => `角色形态:${form}`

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

/** Form tags that contradict each other say nothing. */
export function taggedForm(input: Pick<CharacterFormInput, 'characterTags'>) {
  const named = new Set(characterTagLabels(input.characterTags).map((label) => FORM_TAG.exec(toSimplified(label))?.[1]))
  const forms = CHARACTER_FORMS.filter((form) => named.has(form))
  return forms.length === 1 ? forms[0] : undefined
}

interface Finding {
  kind: Kind
  /** The words that say it: 橘猫 in 林晚养的橘猫. */
  words: string
}

const SPECIES_LAST = /[猫狗犬狐狼虎豹熊蛇蟒马驴牛羊兔鹰龟鸟鹏猴鼠鱼龙]$/
const BEFORE_SPECIES = /^(?:.*[的是]|一[只头条匹个]|身为)*/

export function kindInClause(clause: string, signs = OF_SOMEBODY_ELSE): Finding | undefined {
  for (const [kind, pattern] of KINDS) {
    const found = pattern.exec(clause)
    const before = clause.slice(0, found?.index)
    if (!found || signs.some(({ form }) => form.test(before))) continue
    return { kind, words: (before + found[0]).replace(BEFORE_SPECIES, '') }
  }
  return BEASTLY_BODY.test(clause) ? { kind: 'nonhuman', words: '' } : undefined
}

/** What is counted later in a text is what somebody has. */
function countedKind(clause: string, name: string, index: number): Finding | undefined {
  const told = clause.slice(name && clause.startsWith(name) ? name.length : 0).replace(/^[是为]/, '')
  const found = COUNTED_AS_NO_PERSON.slice(0, Math.max(0, 2 - index)).map(([kind, words]) => ({
    kind,
    words: words.exec(told)?.[1] ?? '',
  }))
  return found.find(({ words }) => words)
}

/** 橘猫 in 橘猫团子, the text of the card 团子. */
function kindBeforeName(clause: string, name: string): Finding | undefined {
  const end = name ? clause.indexOf(name) : -1
  const found = end > 0 && kindInClause(clause.slice(0, end))
  if (!found) return undefined
  // 妖兽 alone has no shape: 吞天蟒 says that it is a snake.
  return { ...found, words: found.words + (SPECIES_LAST.test(name) ? name : '') }
}

/** A text begins with what somebody is. Whom he keeps and what he can turn into comes later. */
export function openingClauses(text: string): string[] {
  const opening = /^(?:【[^】]*】|\s)*([^。！？!?\n【]*)/.exec(text)?.[1] ?? ''
  return opening.replace(QUOTATION_MARKS, '').split(CLAUSE_ENDS).filter(Boolean)
}

/** What each clause that speaks of it says. The first decides. */
function kindsInText(text: string, name = ''): Finding[] {
  return openingClauses(text).flatMap(
    (clause, index) => kindBeforeName(clause, name) ?? kindInClause(clause) ?? countedKind(clause, name, index) ?? [],
  )
}

const kindInText = (text: string, name?: string): Finding | undefined => kindsInText(text, name)[0]

const LEAD = /[男女][主二配]/

/** Animals of a fable are neighbours and teachers, too. A lead who is 一头倔驴 is a person. */
function isCreatureBesidesRole({ role, description }: CharacterFormInput, name: string): boolean {
  const text = readable(description)
  const isCounted = countedKind(openingClauses(text)[0] ?? '', name, 0)?.kind === 'animal'
  return isCounted && !LEAD.test(readable(role)) && kindsInText(text, name).every(({ kind }) => kind !== 'human')
}

/** The look is what is drawn, and a name says least: it counts only for whom nothing shows to be a person. */
function kindFromTexts(input: CharacterFormInput): Finding | undefined {
  const { appearanceDescription, species, role, characterTags, description } = input
  const name = readable(input.name)
  const told = isCreatureBesidesRole(input, name) ? [description] : []
  const labels = characterTagLabels(characterTags)
  const texts = [appearanceDescription, species, ...told, role, ...labels, description].map(readable)
  for (const text of texts) {
    const found = kindInText(text, name)
    if (found) return found
  }
  const said = kindInText(name) ?? kindInText(NAMED_AFTER_SPECIES.exec(name)?.[1] ?? '')
  const isPerson =
    PERSON.test(readable(role)) || SIGNS_OF_A_PERSON.some(({ form }) => texts.some((text) => form.test(text)))
  if (isPerson) return { kind: 'human', words: '' }
  return said ?? (PET_NAME.test(name) ? { kind: 'nonhuman', words: name } : undefined)
}

/** Decides between the human and the non-human image prompts. */
export function inferCharacterVisualForm(input: CharacterFormInput): CharacterVisualForm {
  const explicit = trimmedText(input.characterForm).toLowerCase()
  if (isOneOf(explicit, ['animal', 'non-human', 'nonhuman', '非人', '非人类'])) return 'non-human'
  if (isOneOf(explicit, ['human', '人类', '人形'])) return 'human'

  const form = taggedForm(input) ?? kindFromTexts(input)?.kind
  return isOneOf(form, ['animal', 'nonhuman']) ? 'non-human' : 'human'
}

/** The form under which extraction registers a character. */
export function inferCharacterEntityForm(input: CharacterFormInput): CharacterEntityForm {
  const explicit = trimmedText(input.characterForm).toLowerCase()
  if (isOneOf(explicit, CHARACTER_FORMS)) return explicit
  const form = taggedForm(input) ?? kindFromTexts(input)?.kind
  return form === 'apparition' ? 'nonhuman' : (form ?? 'unknown')
}

/** Such words tell what a creature is to somebody, and no shape. */
const TELLS_NO_SHAPE = /(?:灵宠|宠物|坐骑|[妖灵神魔凶异仙瑞圣巨怪]兽|契约兽|精怪|怪物|魔物|动物)$|^幼崽$/

/**
 * What a creature is, in the words of its card: 橘猫, 九尾狐幼崽. Where only a tag tells that it is one, no list may know
 * it, and the card's opening sentence says it.
 */
export function statedSpecies(input: CharacterFormInput): string {
  if (inferCharacterVisualForm(input) === 'human') return ''
  const { species, appearanceDescription, description, role, characterTags } = input
  const name = readable(input.name)
  const texts = [species, appearanceDescription, description, name, role, ...characterTagLabels(characterTags)].map(
    readable,
  )
  const findings = texts
    .flatMap((text) => kindsInText(text, name))
    .filter(({ kind, words }) => kind !== 'human' && words)
  const shaped = findings.find(({ words }) => !TELLS_NO_SHAPE.test(words))?.words ?? NAMED_AFTER_SPECIES.exec(name)?.[1]
  const vague = findings[0]?.words ?? ''
  if (shaped) return shaped
  // A short name may be a nickname: 小鱼 can be a cat.
  if (vague && name.length > 2 && SPECIES_LAST.test(name)) return vague + name
  const told = openingClauses(readable(description)).join('，')
  return [!told.includes(vague) && vague, told].filter(Boolean).join('，')
}
