import { unusableAnswer } from '@shared/ai/fate'
import { textOf } from '@shared/ai/prompt-layout'
import { asList, asRecord, isRecord } from '@shared/values'

/**
 * The fields that `defaults` names, each with its default where it is blank. A number is read as its text;
 * a list or record where text belongs fails, so that the repair pass asks for it again.
 */
export function readTexts<Key extends string>(value: unknown, defaults: Record<Key, string>): Record<Key, string> {
  const texts = { ...defaults }
  for (const key in defaults) {
    const given = asRecord(value)[key] ?? ''
    if (typeof given !== 'string' && typeof given !== 'number') throw unusableAnswer(`${key} 不是文本`)
    texts[key] = textOf(given) || defaults[key]
  }
  return texts
}

export function readEntries<Key extends string>(list: unknown, defaults: Record<Key, string>, limit?: number) {
  return asList(list)
    .slice(0, limit)
    .map((entry) => {
      if (!isRecord(entry)) throw unusableAnswer('列表条目不是对象')
      return readTexts(entry, defaults)
    })
}

/** A reply's template has the same fields, all blank. */
export function blank(fields: object): Record<string, string> {
  return Object.fromEntries(Object.keys(fields).map((key) => [key, '']))
}

export function emptyLists(lists: Record<string, readonly unknown[]>): string[] {
  return Object.entries(lists).flatMap(([name, list]) => (list.length > 0 ? [] : `${name} 缺失`))
}
