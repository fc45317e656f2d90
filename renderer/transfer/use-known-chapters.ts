import { useConfirm } from '@renderer/design/confirm'
import { useProject } from '@renderer/store/use-project'
import { ownNameOf } from '@shared/chapters/reimport'
import { withoutNote } from '@shared/characters/found-names'
import type { CharacterRecord } from '@shared/characters/types'
import { findKnownChapters, findTwins } from '@shared/transfer/known-chapters'
import { findReplacedChapters } from '@shared/transfer/merge-chapters'
import {
  describeOthers,
  describePlanned,
  describeRevision,
  describeStoryboards,
  describeVanished,
  matchRevision,
  type TextChapter,
} from '@shared/transfer/revision'
import type { ChapterTextImportPayload } from '@shared/transfer/types'
import { groupBy } from '@shared/values'
import { ref, shallowRef } from 'vue'

/** Those whose names stood in several of the chapters, and stand in none of them any more. */
function findVanished(cast: readonly CharacterRecord[], before: readonly TextChapter[], now: readonly TextChapter[]) {
  return cast.filter(({ name }) => {
    const isNamed = ({ content }: TextChapter) => content.includes(withoutNote(name.trim()))
    return !now.some(isNamed) && before.filter(isNamed).length > 1
  })
}

/** A book that is imported a second time must not stand there twice, unless its author wants that. */
export function useKnownChapters() {
  const { store, kind, words } = useProject()
  const confirm = useConfirm()
  /** Their text stands in the book. */
  const known = shallowRef<ReadonlySet<string>>(new Set())
  const leavesOutKnown = ref(true)
  const isRevision = ref(false)
  /** What an overwriting import does with more than equal titles; empty for any other file. */
  const overwriteNote = ref('')

  async function lookFor(payload: ChapterTextImportPayload): Promise<void> {
    const imported = payload.chapters
    const held = await store.readBookTexts()
    const twins = findTwins(held, imported)
    known.value = findKnownChapters(held, imported, twins)
    leavesOutKnown.value = true
    const revision = matchRevision(held, imported, twins)
    isRevision.value = revision !== undefined
    const isUnwritten = ({ id }: TextChapter) => store.getChapterWordCount(id) === 0
    const context = store.getChapterContext(store.selectedProjectId)
    const replaced = findReplacedChapters(store, payload, kind.value, revision, context)
    const filled = new Set([...replaced.values()].map((chapter) => chapter?.id))
    const withStoryboard = new Set(store.chapterParallelDocuments.map(({ chapterId }) => chapterId))
    const homes = groupBy(twins, ({ id }) => id)
    /** Its text may be known from another chapter. */
    const isTextOf = (importedId: string, { id }: TextChapter) =>
      homes.get(importedId)?.some(({ home }) => home === id) ?? known.value.has(importedId)
    const retold = imported.flatMap((chapter) => {
      const former = replaced.get(chapter.id)
      return former && !isTextOf(chapter.id, former) ? [[former, chapter] as const] : []
    })
    const filmed = retold.flatMap(([former]) => (withStoryboard.has(former.id) ? former : []))
    const isOther = ([former, chapter]: (typeof retold)[number]) =>
      !chapter.isHeadless && !isUnwritten(former) && ownNameOf(former) !== ownNameOf(chapter)
    const others = retold.filter((pair) => !filmed.includes(pair[0]) && isOther(pair))
    const revised = new Set(revision?.values())
    const note = revision
      ? describeRevision(held, imported, revision, words.value, twins) +
        describeVanished(
          findVanished(
            store.characters,
            held.filter(({ id }) => revised.has(id)),
            imported,
          ),
        )
      : describePlanned(
          held.filter((chapter) => filled.has(chapter.id) && isUnwritten(chapter)),
          words.value,
        )
    overwriteNote.value = note + describeStoryboards(filmed, words.value) + describeOthers(others, words.value)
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

  return { known, leavesOutKnown, isRevision, overwriteNote, lookFor, mayAppend }
}
