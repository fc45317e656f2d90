import { platformApi } from '@renderer/platform/api'
import { bookOf } from '@shared/chapters/book'
import { chapterKey } from '@shared/chapters/chapter-key'
import { carryHeading } from '@shared/chapters/heading'
import { createChapterVersion, createHumanizedVersion, normalizeChapterVersion } from '@shared/chapters/normalize'
import { isOfText, sourceMarkOf, sourceMarkOfBody } from '@shared/chapters/source-mark'
import type { ChapterRecord, ChapterVersionRecord } from '@shared/chapters/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { isDigest, isSameText } from '@shared/text/digest'
import { extractShortDramaEpisodeNumber } from '@shared/text/episode-titles'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { hasScenesOf } from '@shared/text/scene-numbers'
import { isHumanizedVersion, titleInVersion } from '@shared/text/title-marks'
import { hasHumanizedContent } from '@shared/transfer/book-text'
import { errorMessage } from '@shared/values'
import type { StoreCore } from '../core'
import type { Navigation } from '../navigation'
import type { ChapterBodies } from './bodies'
import type { ChapterEditing } from './editing'
import type { ChapterHeadings } from './headings'
import { addVersion, findVersion, keepChapter } from './kept-texts'
import { listChapterVersions } from './stored-versions'

type VersionResult<Fields = unknown> =
  ({ success: true; error?: undefined } & Fields) | { success: false; error: string }

const VERSION_NOT_FOUND = '未找到对应的历史版本。'

export function createChapterVersions(
  core: StoreCore,
  { readChapterWithBody, readHumanizedText }: ChapterBodies,
  { updateChapter, projectOfChapter }: ChapterEditing,
  { followTitle }: ChapterHeadings,
  navigation: Navigation,
) {
  const { state, ledger, workspaces, persistence } = core
  const { selectedProjectId } = state

  const getChapterVersions = (chapterId: string, projectId = selectedProjectId.value) =>
    listChapterVersions(core, projectId, [chapterId])

  /** The chapter with its body and with the words that the editor has not reported yet. */
  async function readCurrentText(projectId: string, chapterId: string): Promise<ChapterRecord | undefined> {
    core.editorFlushes.call()
    await persistence.flushChapterMutations()
    const copy = await readChapterWithBody(chapterId, projectId)
    // The author may have typed on meanwhile.
    core.editorFlushes.call()
    return ledger.cold.has(chapterKey(projectId, chapterId)) ? copy : workspaces.findChapter(projectId, chapterId)
  }

  /** The de-AI version as it is kept before it is replaced or left, with the mark of what it was made from. */
  async function readHumanizedVersion(chapterId: string, projectId = selectedProjectId.value) {
    const chapter = workspaces.findChapter(projectId, chapterId)
    if (!chapter || !hasHumanizedContent(chapter)) return undefined
    const humanizedContent = await readHumanizedText(chapterId, projectId)
    const stored = await core.bodies.readStoredChapter(projectId, chapterId)
    const sourceMark = stored && sourceMarkOfBody(stored.humanizedFrom ?? stored.content)
    return { ...createHumanizedVersion({ ...chapter, humanizedContent }), sourceMark }
  }

  /** After a whole new text. The canvas and an export would prefer the de-AI text of the old one, so that leaves, too. */
  async function retireHumanizedText(chapterId: string, projectId = selectedProjectId.value): Promise<void> {
    const { humanizedContent = '' } = workspaces.findChapter(projectId, chapterId) ?? {}
    const version = await readHumanizedVersion(chapterId, projectId)
    if (!version) return
    addVersion(core, projectId, version)
    const saved = await persistence.persistWorkspace()
    const left = workspaces.findChapter(projectId, chapterId)?.humanizedContent ?? ''
    if (!saved.success || !isSameText(left, humanizedContent)) return
    updateChapter(chapterId, { humanizedContent: '' }, { projectId })
    await persistence.flushChapterMutations()
  }

  async function readStoredVersion(projectId: string, versionId: string): Promise<ChapterVersionRecord | undefined> {
    if (!projectId || !versionId) return undefined
    const answer = await platformApi.readChapterVersionFromDb({ projectId, versionId }).catch(() => undefined)
    return answer?.success ? normalizeChapterVersion(answer.result, workspaces.getProjectKind(projectId)) : undefined
  }

  /** With its whole text. Nothing when it is gone or cannot be read. */
  async function readChapterVersion(versionId: string, projectId = selectedProjectId.value) {
    const held = workspaces.getProjectWorkspace(projectId).chapterVersions.find(({ id }) => id === versionId)
    return held && !isDigest(held.content) ? held : readStoredVersion(projectId, versionId)
  }

  async function saveChapterVersion(
    chapterId: string,
    projectId = selectedProjectId.value,
    isAnew = false,
  ): Promise<VersionResult<{ version: ChapterVersionRecord }>> {
    try {
      const chapter = await readCurrentText(projectId, chapterId)
      if (!chapter) return { success: false, error: '未找到要保存历史版本的章节。' }
      const held = isAnew ? undefined : findVersion(core, projectId, chapter)
      const version = held ?? createChapterVersion(chapter)
      if (!held) addVersion(core, projectId, version)
      const saved = await persistence.persistWorkspace()
      return saved.success ? { success: true, version } : { success: false, error: saved.error }
    } catch (error) {
      return { success: false, error: errorMessage(error) }
    }
  }

  /** A manuscript that comes back brings its de-AI text along, unless there is another one by now. */
  async function returnHumanizedText(
    projectId: string,
    chapterId: string,
    versions: readonly ChapterVersionRecord[],
  ): Promise<void> {
    const chapter = await readChapterWithBody(chapterId, projectId).catch(() => undefined)
    if (!chapter || hasHumanizedContent(chapter)) return
    const text = getPlainTextFromEditorContent(chapter.content)
    const own = versions.find(({ sourceMark }) => sourceMark && isOfText(sourceMark, text))
    const left = own && (await readChapterVersion(own.id, projectId))
    if (left) updateChapter(chapterId, { humanizedContent: left.content }, { projectId })
  }

  /** The story goes on from what the chapters tell, and this one tells something else now. */
  async function withdrawState(projectId: string, chapterId: string, done = '版本已恢复'): Promise<void> {
    // The host looks whether it is the present text that was read.
    await persistence.flushChapterMutations()
    const answer = await platformApi
      .withdrawChapterState({ projectId, chapterId })
      .catch((error: unknown) => ({ success: false as const, error: errorMessage(error) }))
    if (!answer.success) core.notices.call(`${done}，但故事状态还是原来那一稿的：${answer.error}`)
  }

  /** The manuscript stays as it is. */
  async function restoreHumanizedText(
    projectId: string,
    chapter: ChapterRecord,
    { content }: ChapterVersionRecord,
    known: readonly ChapterVersionRecord[],
  ): Promise<VersionResult> {
    const replaced = await readHumanizedVersion(chapter.id, projectId)
    const isKept = known.some((held) => isHumanizedVersion(held) && isSameText(held.content, replaced?.content ?? ''))
    if (replaced && !isKept) addVersion(core, projectId, replaced)
    updateChapter(chapter.id, { humanizedContent: content }, { projectId })
    if (projectId === selectedProjectId.value) navigation.focusChapter(chapter.id)
    const saved = await persistence.persistWorkspace()
    return saved.success ? { success: true } : { success: false, error: saved.error }
  }

  /**
   * What is replaced becomes a version itself, unless one holds it already. A version returns to the text that it was. Over a
   * text, one without any is refused, unless it `mayTellPlot` alone.
   */
  async function restoreChapterVersion(
    versionId: string,
    projectId = selectedProjectId.value,
    mayTellPlot = false,
  ): Promise<VersionResult> {
    try {
      const version = await readChapterVersion(versionId, projectId)
      const known = version ? await getChapterVersions(version.chapterId, projectId) : []
      const chapter = version && (await readCurrentText(projectId, version.chapterId))
      if (!version || !chapter) return { success: false, error: VERSION_NOT_FOUND }
      if (isHumanizedVersion(version)) return await restoreHumanizedText(projectId, chapter, version, known)

      // Storage never gives up a text for nothing, so the restored emptiness would not last.
      const hasNoText = core.bodies.stored.wouldErase(projectId, { ...chapter, content: version.content })
      if (hasNoText && !mayTellPlot) return { success: false, error: '该版本没有正文，不能用它清空已有正文。' }

      keepChapter(core, projectId, chapter, known)
      const text = hasNoText ? chapter : version
      const { status, wordTarget } = text
      const title = titleInVersion(text, chapter)
      // The plan may have changed since. In a drama, the version may be all that is left of a plot.
      const isNovel = workspaces.getProjectKind(projectId) === 'novel'
      const plot = isNovel && bookOf(workspaces.getProjectWorkspace(projectId)).itemOf(chapter)?.summary
      const isPlanned = plot === chapter.summary && !version.summarySource
      const { summary, summarySource } = isPlanned || isStandIn(version.summary) ? chapter : version
      const countsScenesAnew = !hasScenesOf(chapter.content, extractShortDramaEpisodeNumber(title) ?? 0)
      const content = carryHeading(text.content, text.title, title, countsScenesAnew)
      updateChapter(chapter.id, { title, summary, summarySource, status, wordTarget, content }, { projectId })
      void followTitle(chapter.id, chapter.title)
      await returnHumanizedText(projectId, chapter.id, known)
      if (projectId === selectedProjectId.value) navigation.focusChapter(chapter.id)
      const saved = await persistence.persistWorkspace()
      const mark = sourceMarkOf(getPlainTextFromEditorContent(chapter.content))
      if (!isOfText(mark, getPlainTextFromEditorContent(content))) await withdrawState(projectId, chapter.id)
      return saved.success ? { success: true } : { success: false, error: saved.error }
    } catch (error) {
      return { success: false, error: errorMessage(error) }
    }
  }

  return {
    getChapterVersions,
    readChapterVersion,
    saveChapterVersion,
    readHumanizedVersion,
    keepVersion: (version: ChapterVersionRecord, projectId = selectedProjectId.value) =>
      addVersion(core, projectId, version),
    retireHumanizedText,
    /** The author may have gone to another work meanwhile. */
    async withdrawUndoneText(chapterId: string): Promise<void> {
      const projectId = projectOfChapter(chapterId) ?? selectedProjectId.value
      await withdrawState(projectId, chapterId, '已撤销')
      const versions = await getChapterVersions(chapterId, projectId).catch(() => [])
      await returnHumanizedText(projectId, chapterId, versions)
    },
    saveCurrentChapterVersion: () => saveChapterVersion(state.selectedChapterId.value, selectedProjectId.value, true),
    restoreChapterVersion,
  }
}
