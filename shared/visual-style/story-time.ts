// When a story plays, as far as its texts tell. Places and clothes ask the same, and where nothing is sure they get no rule.
import { affirmativeDesignFacts } from './affirmative-facts'
import { anyOf } from './word-patterns'

/** From the earliest to the latest. */
export const STORY_TIMES = ['premodern', 'republic', 'retro', 'modern', 'future'] as const
export type StoryTime = (typeof STORY_TIMES)[number]

// 李明朝她走去, 宋朝阳 and 大门朝南 name no dynasty, the 皇宫酒店 is no palace, and a year of birth or founding dates no
// scene. Nor do 帝国历1983年 and the age of 八十年代的老楼.
const NOT_A_DIRECTION = '(?![着向他她我你门窗前阳晖辉霞])'
const HAS_A_FRONT = '[门厅堂殿楼院屋店床窗桌柜树步声家伙哥姐叔伯婶嫂娘妈爷姨舅军]'
const NOT_OF_ANOTHER_WORLD = '(?<![^公农西阳]历)'
const NOT_A_BUSINESS = '(?!井|大?酒店|饭店|会所|小区|景区|遗址|博物)'
const NOT_A_SUBJECT = '(?!历?史|文[物学]|瓷|字画|名画|藏品|古[墓董]|皇陵|墓)'
const NOT_AN_ORIGIN = '(?!代?(?:出?生|创|成立|开业|[修始]?建|产|风格|的?[老旧]|的[^，。]{0,4}[楼房宅]))'

/** 乾隆年间的钟 may tick today, but a story that plays 在乾隆年间的江南 doesn't. */
const REIGN = '[^\\s，。\\d几数十百千一二两三四五六七八九余多些这那战革国早近往去前晚幼少青]{2}年间'

/** They state a time, but are none. */
const OF_THE_REPUBLIC = '租界|十里洋场|少帅|督军府|巡捕房'
const OF_THE_PLANNED_YEARS = '知青|供销社|生产队|人民公社|国营(?:饭店|工厂|商店)|粮票'
const SIGN_OF_A_TIME = anyOf('^(?:朝廷', OF_THE_REPUBLIC, `${OF_THE_PLANNED_YEARS})$`)

export const BEFORE_APOCALYPSE_RULE = anyOf('(?:末世|末日|灾变|丧尸)(?:爆发|降临|来临|发生)?[之以]?前(?![线哨沿])')

interface Signs {
  time: StoryTime
  /** A year, a dynasty or the like. */
  stated: RegExp
  /** What the time is mostly told of. */
  suggested?: RegExp
}

const SIGNS: readonly Signs[] = [
  {
    time: 'premodern',
    stated: anyOf(
      `[王秦汉隋唐宋元明清]朝${NOT_A_DIRECTION}${NOT_A_BUSINESS}${NOT_A_SUBJECT}`,
      `大(?!${HAS_A_FRONT})[\\u4e00-\\u9fff]朝${NOT_A_DIRECTION}${NOT_A_SUBJECT}`,
      `大(?!英|日本)[\\u4e00-\\u9fff]{1,2}(?:[王皇]朝|帝国)${NOT_A_SUBJECT}`,
      '[汉唐宋明清]代(?:背景|时期|[初末]年)|先秦|春秋战国|三国时期|魏晋|南北朝|[东西]汉(?![子族中语字])|[南北]宋(?![家庄村某])',
      // 大明 alone is a boy's name.
      '大[唐宋](?![湖星宫])|大明(?:天下|江山|百姓|锦衣卫)|[到回]大明(?=$|，)|大清(?![早晨楚洗理仓算])',
      '(?:洪武|永乐|正德|嘉靖|万历|崇祯|康熙|雍正|乾隆|嘉庆|道光|咸丰|同治|光绪)[元初末\\d一二三四五六七八九十]+年',
      `${REIGN}(?!的)|(?<=[在到于])${REIGN}`,
      '架空历史|皇朝|朝廷',
    ),
    suggested: anyOf(
      `古代${NOT_A_SUBJECT}|古装(?![剧戏片])|古风|古言|宫廷|宫斗|宅斗|武侠|仙侠|修仙|修真|玄幻|洪荒`,
      `(?:皇宫|朝殿|朝堂|金銮|御书房|侯府|王府|国公府|丞相府|将军府|县衙|衙门|镖局|宗门)${NOT_A_BUSINESS}`,
    ),
  },
  {
    time: 'republic',
    stated: anyOf(
      `${NOT_OF_ANOTHER_WORLD}(?:19[1-4]\\d|一九[一二三四].)年${NOT_AN_ORIGIN}`,
      '(?<!人)民国|北洋|抗战时期',
      OF_THE_REPUBLIC,
    ),
  },
  {
    time: 'retro',
    stated: anyOf(
      '年代(?:文|剧|生活|题材)|[五六七八九][零〇](?![后一二三四五六七八九]|年代)',
      `(?:[五六七八九][十零〇]|[5-9]0)年代${NOT_AN_ORIGIN}`,
      `${NOT_OF_ANOTHER_WORLD}(?:19[5-9]\\d|一九[五六七八九].)年${NOT_AN_ORIGIN}`,
      '改革开放初',
      OF_THE_PLANNED_YEARS,
    ),
  },
  {
    time: 'modern',
    // 当代家主 and 当代圣女 are the present holders of a title, in any era.
    stated: anyOf(
      BEFORE_APOCALYPSE_RULE.source,
      '当代(?!家主|族长|掌门|宗主|门主|圣|传人|弟子|天骄|大儒)|二十一世纪|21世纪',
      `${NOT_OF_ANOTHER_WORLD}(?:20[0-3]\\d|二[零〇][零〇一二三].)年${NOT_AN_ORIGIN}`,
    ),
    suggested: anyOf(
      '(?<![展呈体表出发实])现代(?!化)|都市|现言|职场|校园|商战|总裁|娱乐圈|互联网|直播|电商|乡村振兴|新农村|写字楼|高铁站|航站楼',
    ),
  },
  {
    time: 'future',
    stated: anyOf('公元2[1-9]\\d\\d年|20[4-9]\\d年'),
    // Never 未来 alone, which is mostly somebody's future husband.
    suggested: anyOf('近未来|未来(?:世界|都市|城市|社会|科技|时代)|科幻|sci-?fi|星际|星舰|赛博|cyberpunk'),
  },
]

const TRAVEL = /^.*(?:穿越|穿书|魂穿|胎穿|重生|转生|转世|穿到|穿成|穿回)/
/** 穿越前是程序员, 穿越自2023年 and 穿越者 name no time at which somebody arrives. */
const NO_ARRIVAL = /^(?:之?前|以前|自|者|[而过归]?来|$)/
const ORIGIN = /来自|前世|上辈子|上一世|原本|原是|曾是|记忆|知识|灵魂|思维|随身空间/
const ABOUT_SOMEBODY = /^[\s-]*[^\s，。；]{0,8}(?:来历|身世|前世|金手指|空间|系统)/

/** What a sentence tells of the time at which its people live now. */
function presentClauses(sentence: string): string[] {
  const clauses = sentence.split(/[，；,;\s]+/)
  const arrivals = clauses.map((clause) => TRAVEL.exec(clause) && clause.replace(TRAVEL, ''))
  const last = arrivals.findLastIndex((arrival) => arrival !== null && !NO_ARRIVAL.test(arrival))
  return clauses
    .map((clause, index) => (index === last ? (arrivals[index] ?? '') : arrivals[index] === null ? clause : ''))
    .slice(Math.max(last, 0))
    .filter((clause) => !ORIGIN.test(clause))
}

/** Where somebody came from dates neither the streets nor the clothes around him. */
const withoutOrigins = (text: string): string =>
  text
    .split('\n')
    .filter((line) => !ABOUT_SOMEBODY.test(line))
    .flatMap((line) => line.split(/[。！？!?]/))
    .flatMap(presentClauses)
    .join('，')

const timesBy = (sign: 'stated' | 'suggested', told: string): StoryTime[] =>
  SIGNS.filter((signs) => signs[sign]?.test(told)).map(({ time }) => time)

const presentFacts = (text: string) => withoutOrigins(affirmativeDesignFacts(text))

export const statedTimesIn = (text: string): StoryTime[] => timesBy('stated', presentFacts(text))

/** The words by which the text states this time: 民国, 1936年, 有粮票的年代. */
export function wordsStating(time: StoryTime | undefined, text: string): string {
  const words = SIGNS.find((signs) => signs.time === time)?.stated.exec(presentFacts(text))?.[0] ?? ''
  return SIGN_OF_A_TIME.test(words) ? `有${words}的年代` : words
}

/** All times that the text may play in. A year outweighs 都市; a dynasty doesn't, since people of today speak of those too. */
export function timesIn(text: string): StoryTime[] {
  const told = presentFacts(text)
  const stated = timesBy('stated', told)
  if (stated.some((time) => time !== 'premodern')) return stated
  return [...new Set([...stated, ...timesBy('suggested', told)])]
}

/** The nearest text that tells of any time decides. Nothing where it leaves several open. */
export function storyTime(...texts: string[]): StoryTime | undefined {
  const [time, other] = texts.map(timesIn).find((times) => times.length > 0) ?? []
  return other ? undefined : time
}
