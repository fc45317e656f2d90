// Small books for the tests of the content rules.
import type { LongTextModelSnapshot } from './model-snapshot'
import type { ReadingCard, ReadingChunk } from './reading/card'
import { materializeSimpleAssetReading } from './reading/simple'

export const SCOPE = { projectId: 'project-1', sourceHash: 'hash-1', sourceRevision: '1' }

export const MODEL: LongTextModelSnapshot = {
  ...{ catalogId: 'model', model: 'model', route: 'route', promptVersion: '1', schemaVersion: '1' },
  protocol: 'chat-completions',
  contextWindow: 128_000,
  maxOutputTokens: 32_000,
}

export function chunkOf(number: number, text = '林晚上了船。\n船夫递来铜钥匙。\n渡口起了雾。\n'): ReadingChunk {
  const chapter = { chapterId: `chapter-${number}`, chapterTitle: `第${number}章`, chapterOrder: number - 1 }
  return { id: `chunk-${number}`, ...chapter, start: 0, end: text.length, hash: `hash-${number}`, text }
}

type Seen = string | { name: string; aliases?: string[]; form?: string; description?: string; sources?: string[] }

/** One card for each chapter. What is only named is seen in the first paragraph. */
export function cardsOf(...chapters: Partial<Record<'characters' | 'scenes' | 'props', Seen[]>>[]): ReadingCard[] {
  const asset = (seen: Seen) => ({
    description: '所见',
    sources: ['p0001'],
    ...(typeof seen === 'string' ? { name: seen } : seen),
  })
  return chapters.flatMap((lists, at) => {
    const chunk = chunkOf(at + 1)
    const found = Object.fromEntries(Object.entries(lists).map(([topic, list]) => [topic, list.map(asset)]))
    return materializeSimpleAssetReading({ cards: [{ chunkId: chunk.id, ...found }] }, [chunk], SCOPE).cards
  })
}

/** The code of a content error, or the message of any other. */
export function failureOf(action: () => unknown): unknown {
  try {
    action()
    return 'accepted'
  } catch (error) {
    return error instanceof Error && ('code' in error ? error.code : error.message)
  }
}
