// Values as models write them where a form was asked for.
import { toAsciiDigits } from '@shared/text/unit-numbers'
import { asList, finiteNumber, isRecord, scalarText, scalarTextList, type UnknownRecord } from '@shared/values'

/** What stands for an empty list. */
export const SAYS_NONE = /^(?:无|没有|暂无|none|null)?[。.]?$/i

/** Short labels, also out of one text that joins them. */
export function readTags(value: unknown, maxItems?: number): string[] {
  return scalarTextList(
    readTexts(value).flatMap((text) => text.split(/[、，,；;|/#\n]+/)),
    maxItems,
  )
}

/** A list of texts, also where one stands for it. */
export const readTexts = (value: unknown, maxItems?: number): string[] => scalarTextList([value].flat(), maxItems)

/** One text, also out of a list of lines or a record of them. Names in Latin letters are not for readers. */
export function readLines(value: unknown): string {
  if (Array.isArray(value)) return value.map(readLines).filter(Boolean).join('\n')
  if (!isRecord(value)) return scalarText(value)
  return Object.entries(value)
    .map(([name, part]) => [readLines(part), name])
    .flatMap(([text, name = '']) => (text ? (/^\w+$/.test(name) ? text : `${name}：${text}`) : []))
    .join('\n')
}

/** From 0 to 1, also of 85, 85% and 8/10. */
export function readShare(value: unknown): number | undefined {
  const [, amount, whole] = /(\d+(?:\.\d+)?)(?:\s*\/\s*([1-9]\d*))?/.exec(toAsciiDigits(scalarText(value))) ?? []
  const share = finiteNumber(amount)
  return share !== undefined && (share > 1 || whole) ? share / (finiteNumber(whole) ?? 100) : share
}

/** A flag, also in words. */
export const readFlag = (value: unknown): boolean => /^(?:true|yes|1|是|有)/i.test(String(value).trim())

/** Records, also where a plain text stands for one: "甲：乙" gives both members, any other text the second. */
export function readRecords(value: unknown, heading: string, body: string): UnknownRecord[] {
  return (isRecord(value) ? [value] : asList(value)).flatMap((entry) => {
    if (isRecord(entry)) return [entry]
    const text = scalarText(entry)
    const [, head, rest = text] = /^([^：:。\n]{1,24})[：:]\s*([\s\S]+)$/.exec(text) ?? []
    return text ? [{ [body]: rest, ...(head && { [heading]: head }) }] : []
  })
}

/** A line without the marks of a heading, a list or bold print, behind which its label would not be found. */
export function unmarkedLine(line: string): string {
  const text = line.replace(/^\s*#{1,6}\s+/, '').replaceAll('**', '')
  return text === line ? line : text.replace(/^\s*(?:[-*•]|\d+[.、)）])\s*/, '')
}
