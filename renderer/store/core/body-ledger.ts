import { chapterKey, ofProjects, splitChapterKey } from '@shared/chapters/chapter-key'
import type { ChapterRecord } from '@shared/chapters/types'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { shallowReactive } from 'vue'

export type ChapterBodyLoadState = 'unloaded' | 'loading' | 'loaded' | 'error'

export type BodyLedger = ReturnType<typeof createBodyLedger>

/** What the page knows about chapter bodies, by chapter key. Only the load states are observed. */
export function createBodyLedger() {
  /** The body is in storage only; `content` is a placeholder that no save writes. */
  const cold = new Set<string>()
  const storedCounts = new Map<string, number>()
  /** The text that the page last read or stored. Only a body that equals it may leave memory. */
  const storedContents = new Map<string, string>()
  /** Bodies in memory, the least recently used first. */
  const recentlyUsed = new Set<string>()
  /** Emptied by the author while storage keeps the text. */
  const withheld = new Set<string>()
  const loadStates = shallowReactive(new Map<string, ChapterBodyLoadState>())
  const readRevisions = new Map<string, number>()
  let lastRevision = 0
  /** By project, what no read that is still valid began before. */
  const oldestRevisions = new Map<string, number>()
  const heldCounts = new WeakMap<ChapterRecord, number>()

  function heldCount(chapter: ChapterRecord): number {
    const count = heldCounts.get(chapter) ?? getChapterCharacterCount(chapter.content)
    heldCounts.set(chapter, count)
    return count
  }

  function wordCount(projectId: string, chapter: ChapterRecord): number {
    const key = chapterKey(projectId, chapter.id)
    return (cold.has(key) ? storedCounts.get(key) : undefined) ?? heldCount(chapter)
  }

  const collections = [cold, storedCounts, storedContents, recentlyUsed, withheld, loadStates, readRevisions]

  /**
   * These projects have arrived anew, or are gone. Of the chapters in `shown` the page goes on showing what it has read,
   * or what was typed over that.
   */
  function restart(
    projectIds: ReadonlySet<string>,
    coldKeys: Iterable<string>,
    counts: Iterable<[string, number]>,
    shown: Iterable<string> = [],
  ): void {
    const read = [...shown].flatMap((key) => {
      const content = storedContents.get(key)
      return content === undefined ? [] : [[key, content] as const]
    })
    const isOld = ofProjects((projectId) => projectIds.has(projectId))
    for (const collection of collections) {
      for (const key of collection.keys()) if (isOld(key)) collection.delete(key)
    }
    for (const [key, content] of read) storedContents.set(key, content)
    lastRevision += 1
    for (const projectId of projectIds) oldestRevisions.set(projectId, lastRevision)
    takeStored(coldKeys, counts)
  }

  function takeStored(coldKeys: Iterable<string>, counts: Iterable<[string, number]>): void {
    for (const key of coldKeys) cold.add(key)
    for (const [key, count] of counts) storedCounts.set(key, count)
  }

  return {
    cold,
    storedCounts,
    storedContents,
    recentlyUsed,
    withheld,
    loadStates,
    heldCount,
    wordCount,
    restart,
    /** For one more project. */
    takeStored,
    forget(key: string): void {
      for (const collection of collections) collection.delete(key)
    },
    forgetProject(projectId: string): void {
      const prefix = chapterKey(projectId, '')
      for (const collection of collections) {
        for (const key of collection.keys()) if (key.startsWith(prefix)) collection.delete(key)
      }
    },
    /** A read that began under another revision is disregarded. */
    readRevision: (key: string) => readRevisions.get(key) ?? oldestRevisions.get(splitChapterKey(key).projectId),
    invalidateReads: (key: string) => void readRevisions.set(key, ++lastRevision),
  }
}
