// A page that ends cannot wait for the browser's database: what is still on its way there goes into page storage, and the
// next page brings it on.
import { sha256Hex } from '@shared/text/sha256'
import { errorMessage, parseJson, recordList } from '@shared/values'
import type { ChapterDraftStore, DraftInput } from './chapter-draft-store'
import { type ChapterDraftRecord, readDraftText } from './records'

const KEY_PREFIX = 'plotvane:parting-drafts:'

function withoutBaseText({ basePublishedContent, ...input }: DraftInput): DraftInput {
  return basePublishedContent === undefined ? input : { ...input, basePublishedHash: sha256Hex(basePublishedContent) }
}

/** Answers a `updateDraft` whose text also outlasts a page that ends before it is written. */
export function createPartingDrafts(store: ChapterDraftStore) {
  const ownKey = KEY_PREFIX + crypto.randomUUID()
  const underWay = new Set<DraftInput>()

  async function bringOn(key: string): Promise<void> {
    const inputs = recordList(parseJson(localStorage.getItem(key))).map(readDraftText)
    // What lies there was typed before them, on the same page.
    await Promise.all(inputs.flatMap((input) => [store.resumeDraft(input), store.updateDraft(input)]))
    localStorage.removeItem(key)
  }

  addEventListener('pagehide', () => {
    if (underWay.size === 0) return
    try {
      localStorage.setItem(ownKey, JSON.stringify([...underWay].map(withoutBaseText)))
    } catch (error) {
      console.error('[web] the last drafts cannot be put aside:', errorMessage(error))
    }
  })
  // This page goes on after all, and with it what it was writing.
  addEventListener('pageshow', ({ persisted }) => persisted && localStorage.removeItem(ownKey))

  // The store takes them before anything that this page asks of it.
  for (const key of Object.keys(localStorage)) {
    if (key.startsWith(KEY_PREFIX))
      bringOn(key).catch((error) => console.error('[web] parting drafts cannot be brought on:', errorMessage(error)))
  }

  return async function updateDraft(input: DraftInput): Promise<ChapterDraftRecord> {
    underWay.add(input)
    try {
      return await store.updateDraft(input)
    } finally {
      underWay.delete(input)
    }
  }
}
