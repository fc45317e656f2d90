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

const TO_READERS =
  /上架|感言|请假|[停断]更|更新|[月荐求]票|求(?:收藏|追读|支持)|订阅|感谢盟主|新书(?!记)|作品相关|(?:完[本结]|卷末?)(?:总结|通知)|^【?(?:公告|通知|单章)(?:[】：]|$)|(?:^|[卷部书書])后[记記]$/

/** In characters. Of the pieces of a story that are longer, one in seven names none of its three main characters. */
const LONGEST_NOTICE = 500

/** In a text; a story that has just begun may name nobody yet. */
const SPEAKS_TO_READERS = new RegExp(`${TO_READERS.source}|大家|各位|读者|书友|[感谢]谢|作者|本书|收藏|书架`)

const SIDE_STORY = /番外|特别篇|小剧场|IF\s*线/i

/** Nothing of its volume's story comes behind it. A 番外 may stand between two chapters. */
export const isEpilogue = (title: string): boolean => isClosingUnit(title) && !SIDE_STORY.test(title)

/**
 * What stands beside the story among numbered chapters: 求月票 is a notice to the readers, and 【番外】 or IF线 tells something
 * else. Where most have no number, 请假三天 is a chapter, and so is 第90章 番外. Whoever has the text knows a notice by that, too:
 * it is short, speaks to them, and tells of nobody whom the book knows.
 */
export function createAsideTests(titles: readonly string[]) {
  const unnumbered = titles.filter((title) => !readUnitTitle(title))
  const ofStory = unnumbered.filter((title) => !TO_READERS.test(title) && !SIDE_STORY.test(title))
  const isNumbered = titles.length - unnumbered.length >= ofStory.length
  const standsOut = (title: string) => isNumbered && !readUnitTitle(title)
  const isSideStory = (title: string) => standsOut(title) && SIDE_STORY.test(title)
  const isAddress = (text: string) => text.length < LONGEST_NOTICE && SPEAKS_TO_READERS.test(text)
  const isNotice = (title: string, text = '', tellsStory = () => true) =>
    standsOut(title) &&
    (TO_READERS.test(title) || (!isNamedUnit(title) && !isSideStory(title) && isAddress(text) && !tellsStory()))
  return { isNotice, isSideStory }
}

/** Whether the title is no more than such a name. Every volume may have its own 尾声. */
export const isBareUnitName = (title: string): boolean => BARE_NAME.test(title.trim())
