// The texts that a split starts from, and the pictures that the author has chosen for it.
import { useAppStore } from '@renderer/store'
import { ASSET_KIND_LIST, assetImagesOf } from '@shared/assets/kinds'
import { neighboursOf } from '@shared/chapters/conflict-copy'
import { type SourceMark, sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterRecord, StoryboardContinuityInput } from '@shared/chapters/types'
import type { ProjectRecord } from '@shared/projects/types'
import {
  buildEpisodeContext,
  describePreviousEpisode,
  resolveEpisodeAssetIds,
  type SplitWishes,
} from '@shared/storyboard/episode-context'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { chosenImagePositions, chosenImagesOf } from '../chosen-images'

interface SplitSource {
  chapter: ChapterRecord
  /** Plain text. */
  text: string
  /** Of the episode's own text, which a screenplay workflow may not have split. */
  formalHash: SourceMark
}

/** The episode with the author's latest words. In a batch, other episodes may have pushed its body out of memory. */
export async function readSplitSource(
  projectId: string,
  chapterId: string,
  sourceTextOverride?: string,
): Promise<SplitSource> {
  const store = useAppStore()
  store.flushEditorContent()
  await store.flushChapterMutations()
  const chapter = await store.readChapterWithBody(chapterId, projectId)
  if (!chapter) throw new Error('当前分集已经不存在，请重新选择。')
  const text = sourceTextOverride ?? getPlainTextFromEditorContent(chapter.content)
  if (!text.trim()) throw new Error('当前分集还没有正文，请先写好剧本再拆分。')
  return {
    chapter,
    text,
    formalHash: sourceMarkOf(getPlainTextFromEditorContent(chapter.content)),
  }
}

export async function readPreviousEpisode(
  projectId: string,
  chapterId: string,
): Promise<StoryboardContinuityInput | undefined> {
  const store = useAppStore()
  const { chapters } = store.getProjectWorkspace(projectId)
  const { previous } = neighboursOf(chapters, chapterId)
  const chapter = chapters.find(({ id }) => id === chapterId)
  if (!previous || !chapter) return undefined
  return describePreviousEpisode(await store.readChapterWithBody(previous.id, projectId), chapter)
}

/**
 * The pictures that go with a split of the episode. One of an asset that has left the episode since it was chosen stays
 * behind: the host would refuse the whole split for it.
 */
export function chosenSplitImages(projectId: string, chapter: ChapterRecord) {
  const chosen = chosenImagesOf(projectId, chapter.id)
  if (Object.keys(chosen).length === 0) return undefined
  const workspace = useAppStore().getProjectWorkspace(projectId)
  const text = getPlainTextFromEditorContent(chapter.content)
  const ofEpisode = resolveEpisodeAssetIds(workspace, { chapter, text })
  const lists = new Map<string, readonly string[]>(
    chapter.assetAssociationOverrides.temporaryImages.map(({ id, path }) => [`temporary:${id}`, [path]]),
  )
  for (const { kind, collection } of ASSET_KIND_LIST) {
    for (const record of workspace[collection])
      if (ofEpisode[kind].has(record.id)) lists.set(`${kind}:${record.id}`, assetImagesOf(record))
  }
  const { assetKeys, imageIndexes } = chosenImagePositions(chosen, (key) => lists.get(key) ?? [])
  if (assetKeys.length === 0) return undefined
  return { scriptSplitAssetKeys: assetKeys, scriptSplitAssetImageIndexes: imageIndexes }
}

export function buildSplitContext(project: ProjectRecord, source: SplitSource, wishes: SplitWishes) {
  const workspace = useAppStore().getProjectWorkspace(project.id)
  return {
    ...buildEpisodeContext(project, workspace, source, wishes),
    ...chosenSplitImages(project.id, source.chapter),
  }
}
