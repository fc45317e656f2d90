/**
 * Replaces other product names in a text with the page's own.
 */
const NAME = '砚舟画布'

/**
 * No `g` flag here: with it, `test` would carry its position over to the next text.
 */
const FOREIGN_NAME = /TIDEWREN|Reed-Heron|VQ\s+(?:Canvas|Agent|云端\s+API)|栗栗画布/i

/**
 * Longer names come first; otherwise `TIDEWREN Agent` would lose its first word and keep `Agent`.
 */
const OWN_NAMES: readonly [RegExp, string][] = [
  [/TIDEWREN\s*(?:画布|Canvas)|VQ\s+Canvas|栗栗画布/gi, NAME],
  [/(?:TIDEWREN|VQ)\s+Agent/gi, `${NAME}助手`],
  [/(?:TIDEWREN|VQ\s+云端)\s+API/gi, `${NAME}云端 API`],
  [/TIDEWREN|Reed-Heron/gi, NAME],
]

/** The same text where it holds none of the names. */
export const withOwnNames = (text: string) =>
  FOREIGN_NAME.test(text) ? OWN_NAMES.reduce((result, [name, own]) => result.replace(name, own), text) : text
