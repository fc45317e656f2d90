// Sex, age and species, as far as the card states them. A written look often leaves them out, and no field holds the sex.
import { toSimplified } from '@shared/text/script'
import { normalizeCharacterAgeProfile } from './age-profile'
import { type CharacterFormInput, openingClauses, statedSpecies } from './form'
import { characterAgeProfileLabel } from './labels'
import { characterTagLabels } from './tags'
import { formatCharacterVoiceProfile } from './voice-profile'

type Sex = '男' | '女'

const KIN = {
  男: '父亲|爸爸|爹|[继养]父|儿子|弟弟|哥哥|[表堂][兄弟哥]|(?:未婚|前)?夫|丈夫|爷爷|外公|舅舅|叔叔|外甥|侄子|孙子',
  女: '母亲|妈妈|娘亲|[继养]母|女儿|妹妹|姐姐|[表堂][姐妹]|(?:未婚|前)?妻|妻子|媳妇|奶[奶娘]|外婆|阿姨|姑姑|外甥女|侄女|孙女|闺蜜',
}
const KINDS = {
  男: '少年郎?|小伙子?|汉子|老[头汉翁]|公子|少爷|[长次幼皇太]子|皇帝|师[兄弟]|世子|王爷|侯爷|驸马|太监|和尚|新郎|大[爷叔伯]',
  女: '姑娘|[老少贵]?妇人?|师[姐妹]|太后|老太太|老乞婆|小姐|千金|公主|王妃|夫人|皇后|贵妃|丫鬟|嬷嬷|尼姑|老板娘|新娘|寡妇|大[娘妈婶嫂]',
}
const AGE = '[\\d一二两三四五六七八九十百]+[多余来几]?岁(?:半|左右|上下|出头)?'
/** The groups are what stands before: 女主的, 侯府. A 女杀手 is a woman, a 女婿 and 一对儿女 are not. */
const sexed = (sex: Sex) =>
  new RegExp(
    `^()(?:性别[:：]?)?${sex}性?(?:约?${AGE})?$|^(.+[的家]|[男女]主|)(?:${KIN[sex]})$` +
      `|^(.{0,10}?)(?:${KINDS[sex]}|(?<![子儿男父母])${sex}(?:[主一二三配](?:角|号|人公)?|(?<!少${sex})(?![主婿儿装式款娲频])[^的]{1,3})?)$`,
  )
const SEXES = [
  ['男', sexed('男')],
  ['女', sexed('女')],
] as const
/**
 * Whom somebody seeks, loves or has lost is somebody else. 皇帝宠爱的贵妃 is herself, 寻找失踪的妹妹 is not. 顾 and 念 are
 * missing: they are names, as in 顾总的妻子.
 */
const DEED =
  '[找救恋恨护照陪娶嫁杀帮替给把追骗有无与跟向像似装扮充奔]|爱(?![笑哭美吃玩])|失(?![忆明踪聪语宠])|求(?![学医道])|和(?!亲)|寻(?!.?的|亲)'
const SOMEBODY_ELSE = new RegExp(
  `^.{0,2}(?:${DEED}|[带丢抛]).*(?<!长大|相依为命)的$|[思惦挂想]念|(?:${DEED}|[了着]|过(?!气))(?!.*的$)`,
)
const STATED_AGE = new RegExp(
  `^(?:一[个名位])?(?:[男女][性孩童]?)?(?:今年|年仅|年方|年约|约莫?|看着|看上去|看起来)?(${AGE})(?=$|的|[男女少])`,
)

/** A child's look stays one when its card tells of the grown-up. */
const CHILD_IN_LOOK = /童|孩|幼|婴|丫头|娃|稚[气嫩]/
const AGE_IN_LOOK = new RegExp(`岁|少[年女]|青年|中年|老[年人者妇翁婆汉]|${CHILD_IN_LOOK.source}`)

export type TraitsSubject = CharacterFormInput & { ageProfile?: unknown; defaultVoiceProfile?: unknown }

/** A dossier tells of the body under a heading of its own. */
function clausesOf({ description, role, characterTags }: TraitsSubject): string[] {
  const text = toSimplified(description ?? '')
  const looks = text.split('【外貌】')[1] ?? ''
  return [text, looks, ...[role ?? '', ...characterTagLabels(characterTags)].map(toSimplified)].flatMap(openingClauses)
}

/** 女扮男装 says what somebody is, wherever it stands. Who sees through her or loves her is somebody else. */
const DISGUISED =
  /(?:^|[\s，；,;。！？!?、（(】：:])([^\s，；,;。！？!?、（(】：:]{0,12}?)(?:(女)扮男|(男)扮女)装?(的?)/g
/** Before 女扮男装的沈青 stands who has to do with her, as in 师承女扮男装的剑圣. */
const HER_WAY = /^(?:[她他]?(?:自幼|从小|[常长多]年|一直|其实|[实原本]是?为?))?$/
const MEETS_HER = /[识破爱恋喜认遇知与和跟对救追娶撞看见把将被让找帮友]|发现/

function sexInDisguise({ description, role, characterTags }: TraitsSubject): Sex | '' {
  const text = toSimplified([role, ...characterTagLabels(characterTags), description].join('，'))
  const own = [...text.matchAll(DISGUISED)].find(
    ([, before = '', , , isAttribute]) => !MEETS_HER.test(before) && (!isAttribute || HER_WAY.test(before)),
  )
  return own ? (own[2] ? '女' : '男') : ''
}

/** A look begins with whom it shows. What follows may be a 男式腕表. */
const opensLook = ({ appearanceDescription }: TraitsSubject) =>
  openingClauses(toSimplified(appearanceDescription ?? ''))
/** 二十七八岁，女 begins so, too. */
const sexInLook = (subject: TraitsSubject) =>
  sexIn(opensLook(subject).filter((clause, at) => at === 0 || (at === 1 && clause.length < 3)))

/** Blank where the card says nothing, or both. */
export const statedSex = (subject: TraitsSubject): Sex | '' =>
  sexInDisguise(subject) ||
  sexIn(clausesOf(subject)) ||
  sexInLook(subject) ||
  sexIn(openingClauses(toSimplified(formatCharacterVoiceProfile(subject.defaultVoiceProfile))))

function sexIn(clauses: readonly string[]): Sex | '' {
  const isStated = (pattern: RegExp) =>
    clauses.some((clause) => {
      const found = pattern.exec(clause)
      return found && !SOMEBODY_ELSE.test(found.slice(1).join(''))
    })
  const [sex, other] = SEXES.flatMap(([named, pattern]) => (isStated(pattern) ? named : []))
  return other ? '' : (sex ?? '')
}

/** Where the card has no field for it: 十六岁 of the introduction, or 约24-28岁, with which a look begins. */
export function ageInTexts(subject: TraitsSubject): string {
  const look = opensLook(subject).slice(0, 2)
  const stated = [...clausesOf(subject), ...look].flatMap((clause) => STATED_AGE.exec(clause)?.[1] ?? [])
  return stated[0] ?? look.find((clause) => clause.endsWith('岁')) ?? ''
}

function missingAge(subject: TraitsSubject): string {
  const { hasGrownUp, isAuthors } = normalizeCharacterAgeProfile(subject.ageProfile)
  return hasGrownUp && !isAuthors ? '' : characterAgeProfileLabel(subject) || ageInTexts(subject)
}

/** The author has typed it, and the look goes on telling another one. */
function correctedAge({ ageProfile }: TraitsSubject, look: string): string {
  const { ageDescription, isAuthors, hasGrownUp } = normalizeCharacterAgeProfile(ageProfile)
  const isOfNow = isAuthors && !hasGrownUp && !CHILD_IN_LOOK.test(look)
  return isOfNow && ageDescription && !look.includes(toSimplified(ageDescription))
    ? `${ageDescription}（外型描述里的年龄与此不同时，以此为准）`
    : ''
}

/** What a picture needs to know beside the written look. */
export function traitsMissingInLook(subject: TraitsSubject): string {
  const look = toSimplified(subject.appearanceDescription ?? '')
  const species = statedSpecies(subject)
  const age = AGE_IN_LOOK.test(look) ? correctedAge(subject, look) : missingAge(subject)
  const traits = species
    ? [!look.includes(species) && `物种：${species}`]
    : [
        !(sexInDisguise(subject) ? look.includes(sexInDisguise(subject)) : sexInLook(subject)) &&
          statedSex(subject) &&
          `性别：${statedSex(subject)}`,
        age && `年龄：${age}`,
      ]
  return traits.filter(Boolean).join('；')
}
