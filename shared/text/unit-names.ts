// Chapters that have a name in place of a number, such as 序章 or 番外一.
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER } from './unit-numbers'

/** Pattern source. */
export const PRELUDE_NAME = '(?:序[章幕]?|楔\\s*子|前\\s*言|引\\s*子)'
const CLOSING_NAME = `(?:尾\\s*[声聲]|[终終]\\s*章|[后後]\\s*[记記]|番外篇?\\s*(?:${NUMBER})?)`
/** Pattern source. */
export const UNIT_NAME = `(?:${PRELUDE_NAME}|${CLOSING_NAME})`

/** 序章之后, 终章前夜 and 后记忆 are names of numbered chapters. */
const NAME_ENDS = '[上中下一二三四\\d]?(?![\\p{L}\\p{N}])'
const NAMED = new RegExp(`^(?:番外|${UNIT_NAME}${NAME_ENDS})`, 'u')
const CLOSING = new RegExp(`^(?:番外|${CLOSING_NAME}${NAME_ENDS})`, 'u')
const BARE_NAME = new RegExp(`^${UNIT_NAME}$`)

/** Whether the chapter stands outside the numbering: 尾声：归航 */
export const isNamedUnit = (title: string): boolean => NAMED.test(title.trim())

/** Whether the chapter stands behind the story of its volume. */
export const isClosingUnit = (title: string): boolean => CLOSING.test(title.trim())

/** Whether the title is no more than such a name. Every volume may have its own 尾声. */
export const isBareUnitName = (title: string): boolean => BARE_NAME.test(title.trim())
