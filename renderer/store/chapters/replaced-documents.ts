// An undo in the editor brings a document's earlier text back. That was made from another script, perhaps, than the one
// that stood in its place.
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { hashStoryboardContent } from '@shared/storyboard/check-text'

/** The editor's history leads back to few more. */
const MAX_REPLACED = 24

const keyOf = ({ id, content }: Pick<ChapterParallelDocument, 'id' | 'content'>) =>
  `${id}:${hashStoryboardContent(content)}`

export type ReplacedDocuments = ReturnType<typeof createReplacedDocuments>

export function createReplacedDocuments() {
  /** By text, the documents as they were when another text took its place. */
  const replaced = new Map<string, ChapterParallelDocument>()

  function note(before: readonly ChapterParallelDocument[], now: readonly ChapterParallelDocument[]): void {
    const present = new Map(now.map((document) => [document.id, document]))
    for (const held of before) {
      const next = present.get(held.id)
      if (!next || next.content === held.content) continue
      replaced.set(keyOf(held), held)
      // What is said of this text now is newer.
      replaced.delete(keyOf(next))
    }
    for (const key of [...replaced.keys()].slice(0, -MAX_REPLACED)) replaced.delete(key)
  }

  /** The document as it was with this text, or as it is. */
  function withText(held: ChapterParallelDocument, content: string): ChapterParallelDocument {
    const wasReplaced = [...replaced.values()].some(({ id }) => id === held.id)
    const former = wasReplaced && replaced.get(keyOf({ id: held.id, content }))
    if (!former) return held
    note([held], [former])
    return { ...former, title: held.title }
  }

  return { note, withText }
}
