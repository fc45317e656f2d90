// Chapters that have a name in place of a number, such as 序章 or 番外一.
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER } from './unit-numbers'
import { readUnitTitle } from './unit-titles'

/** Pattern source. */
export const PRELUDE_NAME = '(?:序[章幕]?|楔\\s*子|前\\s*言|引\\s*子)'
const CLOSING_NAME = `(?:尾\\s*[声聲]|[终終]\\s*章|大[结結]局|[后後]\\s*[记記]|番外篇?\\s*(?:${NUMBER})?)`
/** Pattern source. */
export const UNIT_NAME = `(?:${PRELUDE_NAME}|${CLOSING_NAME}|[间間]章)`

/** An import has titled so what stands above the first chapter. A drama calls it 第1集, as it does the first episode. */
export const NAMELESS_PRELUDE = '导入前置正文'

/** 序章之后, 终章前夜 and 后记忆 are names of numbered chapters. */
const NAME_ENDS = '[上中下一二三四\\d]?(?![\\p{L}\\p{N}])'
const NAMED = new RegExp(`^(?:番外|${UNIT_NAME}${NAME_ENDS})`, 'u')
const CLOSING = new RegExp(`^(?:番外|${CLOSING_NAME}${NAME_ENDS})`, 'u')
const BARE_NAME = new RegExp(`^${UNIT_NAME}$`)

/** Whether the chapter stands outside the numbering: 尾声：归航 */
export const isNamedUnit = (title: string): boolean => NAMED.test(title.trim())

/** Whether the chapter stands behind the story of its volume. */
export const isClosingUnit = (title: string): boolean => CLOSING.test(title.trim())

const END =
  /(?:^|集|全[剧劇]|[^\p{L}\p{N}《“])(?<!下一?集.*)(?:大[结結]局|[终終]章|全?[剧劇][终終])(?![\p{L}\p{N}》”]|.[上中](?!\p{L}))/mu
/** Whether an episode's title or plot says that the drama ends with it, not 《终章》, 原著大结局, 下集大结局 or 大结局（上）. */
export const saysEnd = (text: string): boolean => END.test(text)

/** Pattern source. Only whoever publishes chapter by chapter speaks of these. */
const OF_SERIAL =
  '[停断加补欠双休]更(?![多大高强新换替是为])|[日天周晚][无不一两]更|[月荐求]票|订阅|追读|书友(?!会)|码字|存稿|卡文'

const TO_READERS = new RegExp(
  `${OF_SERIAL}|[停断]更|上架|感言|请(?:个|.天)?假|更新|晚[点些][发更]$|求(?:收藏|支持)|感谢盟主|新书(?!记)|推荐一本|作品相关|(?:完[本结]|卷末?)(?:[总小]结|通知)|^【?(?:重要)?(?:公告|通知|单章)(?:[】：]|$)|(?:^|[卷部书書])后[记記]$`,
)

/** In characters, of a notice by any other title. */
const LONGEST_NOTICE = 500

/** In a text. Of 34,000 short pieces of novels, two do; hundreds say 大家 or 请假, and a letter may begin 亲爱的读者. */
const SPEAKS_TO_READERS = new RegExp(
  `${OF_SERIAL}|[写码]不动|(?:(?<![的第])一|[这那本两下几])章(?![程鱼])|章节|[天晚]的?更新|更新(?:会|时间)|(?:[少多位]|(?<!没)有)读者|读者朋友|(?:(?:大家|各位).{0,3}支持|(?:^|[。！，\\s])(?:请假[一两三]天|祝大家|[感谢]谢大家))[^”」"]*$`,
)

const SIDE_STORY = /番外|特别篇|小剧场|IF\s*线/i

/** Nothing of its volume's story comes behind it. A 番外 may stand between two chapters. */
export const isEpilogue = (title: string): boolean => isClosingUnit(title) && !SIDE_STORY.test(title)

/**
 * What stands beside the story among numbered chapters: 求月票 is a notice to the readers, and 【番外】 or IF线 tells something
 * else. Where most have no number, 请假三天 is a chapter, and so is 第90章 番外. Whoever has the text knows a notice by that, too:
 * it is short, and speaks of the book's chapters or to its readers.
 */
export function createAsideTests(titles: readonly string[]) {
  const unnumbered = titles.filter((title) => !readUnitTitle(title))
  const ofStory = unnumbered.filter((title) => !TO_READERS.test(title) && !SIDE_STORY.test(title))
  const isNumbered = titles.length - unnumbered.length >= ofStory.length
  const standsOut = (title: string) => isNumbered && !readUnitTitle(title)
  const isSideStory = (title: string) => standsOut(title) && SIDE_STORY.test(title)
  const isAddress = (text: string) => text.length < LONGEST_NOTICE && SPEAKS_TO_READERS.test(text)
  const isNotice = (title: string, text = '') =>
    standsOut(title) && (TO_READERS.test(title) || (!isNamedUnit(title) && !isSideStory(title) && isAddress(text)))
  return { isNotice, isSideStory }
}

/** Whether the title is no more than such a name. Every volume may have its own 尾声. */
export const isBareUnitName = (title: string): boolean => BARE_NAME.test(title.trim())
