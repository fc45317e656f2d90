import type { AppStore } from '@renderer/store'
import { isStillToReplace, titleOfChapter, writeChapterBody } from '@renderer/store/write-body'
import { carryHeading } from '@shared/chapters/heading'
import { manuscriptToHtml } from '@shared/text/editor-html'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { type DraftTarget, missingTargetError, unitLabel } from './target'

const comparable = (html = '') => html.replaceAll('\r\n', '\n').trim()

/**
 * Writes the texts of one run into its chapter, which said `given` when the run began. A write is done when the database
 * gives the same text back.
 */
export function createDraftWriter(store: AppStore, target: DraftTarget, given: string) {
  const { projectId, chapterId } = target
  const told = '正文在生成期间有改动，新稿没有写入'
  const titleAsked = titleOfChapter(store, target)

  /** What is replaced stays in the version history, also the draft that a repair replaces. */
  async function keepExistingText(isInsisted: boolean): Promise<void> {
    store.flushEditorContent()
    await store.flushChapterMutations()
    const chapter = await store.readChapterWithBody(chapterId, projectId)
    if (!chapter) throw missingTargetError(target)
    const needsVersion = getChapterCharacterCount(chapter.content) > 0
    const saved = await (needsVersion ? store.saveChapterVersion(chapterId, projectId) : store.persistWorkspace())
    if (!saved.success) throw new Error(saved.error)
    if (store.persistenceError) throw new Error(store.persistenceError)
    if (!isInsisted && !(await isStillToReplace(store, target, { given, told }))) throw missingTargetError(target)
  }

  const writeAndVerify = async (html: string) =>
    comparable(await writeChapterBody(store, target, html)) === comparable(html)

  /** An author who insists has the text replaced as it stands by now. */
  return async (text: string, isInsisted = false): Promise<void> => {
    await keepExistingText(isInsisted)
    const html = carryHeading(manuscriptToHtml(text), titleAsked, titleOfChapter(store, target))
    if (!(await writeAndVerify(html)) && !(await writeAndVerify(html))) {
      await store.reloadChapterFromDb(chapterId, projectId)
      throw new Error(`${unitLabel(target)}已生成，但正式正文写回校验失败，原正文未覆盖。`)
    }
    given = text
  }
}
