import { toSimplified } from '@shared/text/script'
import { isOneOf, trimmedText } from '@shared/values'
import { type CharacterTagsInput, characterTagLabels } from './tags'
import type { CharacterAssetKind } from './types'

const EXPLICIT_CROWD_MARKER = /[(（]\s*群\s*[)）]/
const TRAILING_QUALIFIER = /[(（][^()（）]*[)）]\s*$/
const SINGLE_MEMBER_NAME =
  /(?:群众|村民|路人|渔民|弟子|门人|长老|百姓|市民|宾客|观众|医生|护士)(?:[甲乙丙丁戊己庚辛壬癸一二三四五六七八九十]|\d+)$|^(?:某个|某位|一名|一个|一位)/
const GENERIC_PERSON_NAME =
  /^(?:群众|村民|路人|渔民|百姓|市民|宾客|观众|弟子|门人|长老|侍卫|守卫|护卫|衙役|差役|刺客|士兵|邻居|同学|学生|游客|医生|护士|医护人员|借款人|掌柜|管家|丫鬟|船夫|车夫)$/

/** Extras of whom the script only says that they are there: 众人, 宾客若干, 侍卫数名. */
const UNNAMED_EXTRAS = /^(?:众人|人[群们]|群[众演]|群众演员)$|.(?:若干|[数几])[名位个人]$|.若干$/

/** 同学们, 百官, 全班同学, 两名保镖. */
const GROUP_OF_EXTRAS =
  /们$|.(?:[几两二三四五六七八九十数]|\d+)[名位个]$|^(?:众(?=..)|(?:文武)?百官|百姓|围观|全[班体校家村场]|满[朝堂场]|一[群众帮队]|(?:[几两二三四五六七八九十数]+|\d+)[名位个])/
const SINGLE_EXTRA =
  /^(?:服务[员生]|(?:出租车|公交车?)?司机|乘客|小贩|黑衣人|学生|同学|保[安镖姆]|记者|店员|店小二|收银员|快递员|外卖员|售货员|主持人|同事|路人)[甲乙丙丁A-D]?$/

/** For whom nobody has said it. 三长老 is the third elder and 周兄弟 one man of that name: a number counts with its unit. */
const GROUP_NAMES = [
  UNNAMED_EXTRAS,
  /(?:人群|人们|众人|群演|群众|弟子群|门人群|长老群|群像)$|^一群(?!.*的.)/,
  /(?:夫妻|夫妇|父子|母子|父女|母女|姐弟|兄妹|师徒|情侣|兄弟姐妹)(?:们|俩|[二两三四五几]人)?$/,
  /(?:^|[家氏])(?:兄弟|姐妹)$|(?:兄弟|姐妹|搭档)(?:们|俩|[二两三几]人)$/,
  /(?:群众|村民|路人|渔民|百姓|市民|宾客|观众|弟子|门人|长老|士兵|邻居|学生)们$/,
  /^(?:众|(?:数十|几十|上百|百余|数百)[名位个]?|(?:[数几多两二三四五六七八九十]+|\d+)[名位个])(?:弟子|门人|长老|村民|群众|路人|渔民|士兵|宾客|观众)/,
  /^(?:夜家的)?(?:[一二两三四五六七八九十]+|\d+)个(?:儿子|女儿|兄弟|姐妹)$/,
  // Two names joined, as in 张三和李四, but not 李和平; anything long is a phrase.
  /^(?=.{0,24}$).{2,}[与和及].{2,}$/,
]
const GROUP_CONTEXT =
  /群体|人群|群演|观众|围观群众|多人|若干|数十|几十|上百|百余|数百|宗门大会|门派大会|武林大会|大型集会|方阵|前后排|多排|群像|医生群|护士群|医护人员/

interface CharacterKindInput {
  name: string
  /** What is stored, or what a model has answered. It stands over the name. */
  assetKind?: unknown
  role?: string
  tags?: CharacterTagsInput
}

function hasCrowdMarker(name: string): boolean {
  return EXPLICIT_CROWD_MARKER.test(name)
}

/** The name less its last bracketed qualifier. */
function primaryCharacterName(name: string): string {
  return trimmedText(name).replace(TRAILING_QUALIFIER, '').trim()
}

/** One out of a group, such as 路人甲. */
function isSingleMemberName(name: string): boolean {
  return SINGLE_MEMBER_NAME.test(name)
}

/** Many go by it: 护卫, 掌柜. */
export const isGenericPersonName = (name: string): boolean => GENERIC_PERSON_NAME.test(toSimplified(name))

/** Nobody draws them unless the author has made a card of them, but who speaks alone may need one. */
export function isUnnamedExtras(name: string, speaks: boolean): boolean {
  const simplified = toSimplified(primaryCharacterName(name))
  if ([UNNAMED_EXTRAS, GROUP_OF_EXTRAS].some((form) => form.test(simplified))) return true
  return !speaks && [GENERIC_PERSON_NAME, SINGLE_MEMBER_NAME, SINGLE_EXTRA].some((form) => form.test(simplified))
}

export function normalizeCharacterAssetKind(value: unknown): CharacterAssetKind {
  return trimmedText(value) === 'crowd' ? 'crowd' : 'individual'
}

export function resolveCharacterAssetKind(name: string, storedKind: unknown): CharacterAssetKind {
  return hasCrowdMarker(name) ? 'crowd' : normalizeCharacterAssetKind(storedKind)
}

/** Only who is marked as a crowd in the name itself is one whatever else was said. */
export function inferCharacterAssetKind({ assetKind, role, tags, ...given }: CharacterKindInput): CharacterAssetKind {
  const name = toSimplified(given.name)
  if (hasCrowdMarker(name)) return 'crowd'
  const storedKind = trimmedText(assetKind)
  if (isOneOf(storedKind, ['crowd', 'individual'])) return storedKind

  const primaryName = primaryCharacterName(name)
  if (isSingleMemberName(primaryName)) return 'individual'
  if (GROUP_NAMES.some((pattern) => pattern.test(primaryName))) return 'crowd'
  const context = toSimplified([role, ...characterTagLabels(tags)].join(' '))
  return GENERIC_PERSON_NAME.test(primaryName) && GROUP_CONTEXT.test(context) ? 'crowd' : 'individual'
}
