import { delay } from '@shared/async/waits'
import { chapterKey } from '@shared/chapters/chapter-key'
import { carryHeading } from '@shared/chapters/heading'
import type { ChapterRecord } from '@shared/chapters/types'
import { withRetitledText } from '@shared/extraction/state'
import { withStatesRetitled } from '@shared/outline/told-documents'
import { ofReworded } from '@shared/storyboard/present-names'
import { extractShortDramaEpisodeNumber } from '@shared/text/episode-titles'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { episodeOfScenes } from '@shared/text/scene-numbers'
import { asText, uniqueBy } from '@shared/values'
import { withPresentTitles } from '@shared/workspace/titled-chapters'
import { watch } from 'vue'
import type { StoreCore } from '../core'
import { updateById } from '../core/lists'
import { createKeptList } from '../kept-list'
import type { ChapterBodies } from './bodies'
import type { ChapterEditing } from './editing'

const RETRY_MS = 3000

type Titled = Pick<ChapterRecord, 'id' | 'title'>

/** The titles that unread texts still have. A page may end before it has read them all. */
const oldTitles = createKeptList('plotvane:old-titles', ({ id, title }) => ({ id: asText(id), title: asText(title) }))

export type ChapterHeadings = ReturnType<typeof createChapterHeadings>

export function createChapterHeadings(
  core: StoreCore,
  { readChapterWithBody }: ChapterBodies,
  { updateChapter, projectOfChapter }: ChapterEditing,
) {
  let following: Promise<unknown> = Promise.resolve()

  /** Scenes such as 1-1 of the first episode bear its number, or begin anew in each one: another episode tells. */
  async function countsScenesAnew(projectId: string, chapterId: string, formerTitle: string): Promise<boolean> {
    if (extractShortDramaEpisodeNumber(formerTitle) !== 1) return false
    const { chapters } = core.workspaces.getProjectWorkspace(projectId)
    const other = chapters.find(
      (chapter) =>
        chapter.id !== chapterId &&
        extractShortDramaEpisodeNumber(chapter.title) !== 1 &&
        core.ledger.wordCount(projectId, chapter) > 0,
    )
    const read = other && (await readChapterWithBody(other.id, projectId).catch(() => undefined))
    return episodeOfScenes(read?.content ?? '') === 1
  }

  async function carryTitle(chapterId: string, formerTitle: string): Promise<void> {
    const projectId = projectOfChapter(chapterId)
    if (!projectId || core.workspaces.findChapter(projectId, chapterId)?.title === formerTitle) return
    core.editorFlushes.call()
    const isAnew = await countsScenesAnew(projectId, chapterId, formerTitle)
    await readChapterWithBody(chapterId, projectId).catch(() => undefined)
    // The author may have typed on meanwhile.
    core.editorFlushes.call()
    const chapter = core.workspaces.findChapter(projectId, chapterId)
    if (!chapter) return
    // A browser has lost its connection. The title is saved later, too.
    if (core.ledger.cold.has(chapterKey(projectId, chapterId)))
      return void delay(RETRY_MS).then(() => carryTitle(chapterId, formerTitle))
    oldTitles.forget(chapterId)
    const content = carryHeading(chapter.content, formerTitle, chapter.title, isAnew)
    if (content === chapter.content) return
    updateChapter(chapterId, { content }, { projectId })
    const [former, text] = [chapter.content, content].map(getPlainTextFromEditorContent) as [string, string]
    core.changeProject(projectId, (held) => ({
      ...held,
      assetExtractionState: withRetitledText(held.assetExtractionState, chapterId, former, text),
      chapterParallelDocuments: held.chapterParallelDocuments.map((document) =>
        document.chapterId === chapterId ? ofReworded(document, former, text) : document,
      ),
    }))
  }

  /** One goes after the other, or the bodies of many would push each other out of the store. */
  async function carryTitles(former: readonly Titled[]): Promise<void> {
    for (const { id, title } of former) {
      const followed = following.then(() => carryTitle(id, title))
      following = followed.catch(() => {})
      await followed
    }
  }

  async function followTitles(projectId: string, before: readonly Titled[]): Promise<void> {
    const titles = new Map(core.workspaces.findWorkspace(projectId)?.chapters.map(({ id, title }) => [id, title]))
    const retitled = before.filter(({ id, title }) => (titles.get(id) ?? title) !== title)
    if (retitled.length === 0) return
    const isUnread = ({ id }: Titled) => core.ledger.cold.has(chapterKey(projectId, id))
    const unread = retitled.filter(isUnread).map(({ id, title }) => ({ id, title }))
    if (unread.length > 0) oldTitles.keep(...uniqueBy([...oldTitles.list(), ...unread], ({ id }) => id))
    const present = new Map(retitled.map(({ id, title }) => [title, titles.get(id) ?? title]))
    core.changeProject(projectId, (held) => ({
      ...withPresentTitles(held, before),
      outlineVolumes: held.outlineVolumes.map((volume) => withStatesRetitled(volume, present)),
    }))
    await carryTitles(retitled)
  }

  /**
   * To be called once a chapter has got its new title: the heading of its text follows, and so do the cards that name it.
   * The story stays the same, so what was extracted or split from the text is as new as before.
   */
  async function followTitle(chapterId: string, formerTitle: string): Promise<void> {
    const projectId = projectOfChapter(chapterId)
    if (!projectId) return
    const { chapters } = core.workspaces.getProjectWorkspace(projectId)
    await followTitles(
      projectId,
      updateById(chapters, chapterId, (chapter) => ({ ...chapter, title: formerTitle })),
    )
  }

  /** For a change that may give any of the project's chapters another title. */
  function whileTitlesChange<Result>(projectId: string, change: () => Result): Result {
    const before = core.workspaces.findWorkspace(projectId)?.chapters ?? []
    const result = change()
    void followTitles(projectId, before)
    return result
  }

  const goOn = () => void carryTitles(oldTitles.list())
  core.books.onArrival(goOn)
  watch(core.state.hasLoadedWorkspace, goOn)

  return { followTitle, whileTitlesChange }
}
