import type { AppStore } from '@renderer/store'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import type { ChapterRecord } from '@shared/chapters/types'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { slicesOf, trimmedList, trimmedText } from '@shared/values'
import { isProjectSourced } from './jobs'

const READS_AT_ONCE = 16

/** Past the store, where each of a thousand bodies would redraw the page and push another one out. */
async function readWithBodies(store: AppStore, projectId: string, ids: readonly string[]): Promise<ChapterRecord[]> {
  async function withBody(chapter: ChapterRecord): Promise<ChapterRecord> {
    const content = await store.peekChapterBody(chapter, projectId)
    if (content === undefined) throw new Error(`“${chapter.title || chapter.id}”正文读取失败`)
    return { ...chapter, content }
  }

  const read: ChapterRecord[] = []
  for (const slice of slicesOf(ids, READS_AT_ONCE)) {
    // Looked up only now: a record from before its body was loaded would pass for an empty chapter.
    const wanted = new Set(slice)
    read.push(...(await Promise.all(store.chapters.filter(({ id }) => wanted.has(id)).map(withBody))))
  }
  return read
}

/** The saved chapters of the open project that have text: the whole book, or those that are named. */
export async function readLongTextProjectChapters(
  store: AppStore,
  projectId: string,
  chapterIds?: readonly string[],
): Promise<LongTextSourceChapter[]> {
  const isOpen = () => projectId !== '' && store.currentProject?.id === projectId
  if (!isOpen()) throw new Error('请先切回任务来源项目，再继续处理')
  store.flushEditorContent()
  await store.flushChapterMutations()
  if (store.persistenceError) throw new Error(`正文保存失败：${store.persistenceError}`)

  // By the place in the project, so that an untitled chapter has one name however few are read.
  const places = new Map(store.chapters.map(({ id }, index) => [id, index + 1]))
  const wanted = new Set(chapterIds ?? chaptersOfBook(store.chapters).map(({ id }) => id))
  const ids = [...places.keys()].filter((id) => wanted.has(id))
  const loaded = await readWithBodies(store, projectId, ids)
  if (!isOpen()) throw new Error('项目已切换，请重新开始提取')

  return loaded
    .map(({ id, title, content, volumeId }) => {
      const volume = trimmedText(volumeId)
      return {
        id,
        title: trimmedText(title) || `未命名章节 ${places.get(id)}`,
        text: getPlainTextFromEditorContent(content).trim(),
        ...(volume && { volume }),
      }
    })
    .filter(({ text }) => text)
}

/** What a job must be shown again to go on. Nothing for a reference work, which the host reads itself. */
export async function readJobChapters(store: AppStore, job: LongTextJobSummary) {
  if (!isProjectSourced(job)) return undefined
  const { sourceChapterIds: ids } = job.configuration
  return readLongTextProjectChapters(store, job.projectId, Array.isArray(ids) ? trimmedList(ids) : undefined)
}
