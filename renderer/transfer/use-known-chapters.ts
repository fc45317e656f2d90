import { useConfirm } from '@renderer/design/confirm'
import { useProject } from '@renderer/store/use-project'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { findKnownChapters } from '@shared/transfer/known-chapters'
import { findReplacedChapters } from '@shared/transfer/merge-chapters'
import { describeRevision, matchRevision, type TextChapter } from '@shared/transfer/revision'
import type { ChapterTextImportPayload, ImportedChapter } from '@shared/transfer/types'
import { slicesOf } from '@shared/values'
import { ref, shallowRef } from 'vue'

const READS_AT_ONCE = 16

/** A book that is imported a second time must not stand there twice, unless its author wants that. */
export function useKnownChapters() {
  const { store, kind, words } = useProject()
  const confirm = useConfirm()
  /** Their text stands in the book. */
  const known = shallowRef<ReadonlySet<string>>(new Set())
  const leavesOutKnown = ref(true)
  /** What an overwriting import does with a revised novel; empty for any other file. */
  const revisionNote = ref('')

  async function lookFor(imported: readonly ImportedChapter[]): Promise<void> {
    store.flushEditorContent()
    const held: TextChapter[] = []
    for (const slice of slicesOf(store.chapters, READS_AT_ONCE)) {
      const bodies = await Promise.all(slice.map((chapter) => store.peekChapterBody(chapter)))
      const contentOf = (at: number) => getPlainTextFromEditorContent(bodies[at])
      held.push(...slice.map(({ id, title }, at) => ({ id, title, content: contentOf(at) })))
    }
    known.value = findKnownChapters(
      held.map(({ content }) => content),
      imported,
    )
    leavesOutKnown.value = true
    const revision = kind.value === 'novel' ? matchRevision(held, imported) : undefined
    revisionNote.value = revision ? describeRevision(held, imported, revision) : ''
  }

  /** Asks about the chapters that bring other text under a title of the book. */
  async function mayAppend(added: ChapterTextImportPayload): Promise<boolean> {
    const namesakes = findReplacedChapters(store, added, kind.value)
    const count = added.chapters.filter(({ id }) => namesakes.has(id) && !known.value.has(id)).length
    const { unit, counter } = words.value
    const question = {
      title: `${count} ${counter}和书里的同名`,
      content: `追加会让书里有两个同名的${unit}。要把文件里的正文放进原来的${unit}，请返回选“覆盖导入”。`,
      positiveText: '仍然追加',
      negativeText: '返回',
    }
    return count === 0 || confirm(question)
  }

  return { known, leavesOutKnown, revisionNote, lookFor, mayAppend }
}
