// What a split tells the model about its episode, the same in every request of the run.
import { useAppStore } from '@renderer/store'
import { projectBasics } from '@renderer/workbench/ai-action'
import type { ScriptSplitTaskContext } from '@shared/ai/tasks/storyboard'
import { ASSET_KIND_LIST, assetImagesOf } from '@shared/assets/kinds'
import { resolveChapterOutlineItem } from '@shared/chapters/outline-summary'
import type { ChapterRecord, StoryboardContinuityInput } from '@shared/chapters/types'
import { resolveEpisodeAssetAssociations } from '@shared/episodes/resolve'
import type { AssetKind } from '@shared/episodes/types'
import type { ProjectRecord } from '@shared/projects/types'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { storyboardOptionsToContext } from '@shared/storyboard/options'
import { buildStoryboardCharacterContext } from '@shared/storyboard/source-context'
import type { ScriptSplitProjectScene } from '@shared/storyboard/split-context'
import type { StoryboardOptions } from '@shared/storyboard/types'
import { collapsedTextFingerprint, hashNormalizedEditorContent } from '@shared/text/fingerprint'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { chosenImagePositions, chosenImagesOf } from '../chosen-images'

export interface SplitSource {
  chapter: ChapterRecord
  /** Plain text. */
  text: string
  hash: string
  /** Of the episode's own text, which a screenplay workflow may not have split. */
  formalHash: string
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
    hash: collapsedTextFingerprint(text),
    formalHash: hashNormalizedEditorContent(chapter.content),
  }
}

/** The episode before, as the author left it. Nothing for the first one, or when that one is still empty. */
export async function readPreviousEpisode(
  projectId: string,
  chapterId: string,
): Promise<StoryboardContinuityInput | undefined> {
  const store = useAppStore()
  const { chapters } = store.getProjectWorkspace(projectId)
  const previous = chapters[chapters.findIndex(({ id }) => id === chapterId) - 1]
  const chapter = previous && (await store.readChapterWithBody(previous.id, projectId))
  const sourceText = getPlainTextFromEditorContent(chapter?.content)
  if (!chapter || !sourceText) return undefined
  const { id, title, content } = chapter
  return {
    kind: 'formal-source',
    chapterId: id,
    title,
    sourceHash: hashNormalizedEditorContent(content),
    sourceText,
  }
}

function chosenImages(workspace: ProjectWorkspace, projectId: string, chapter: ChapterRecord) {
  const lists = new Map<string, readonly string[]>(
    chapter.assetAssociationOverrides.temporaryImages.map(({ id, path }) => [`temporary:${id}`, [path]]),
  )
  for (const { kind, collection } of ASSET_KIND_LIST) {
    for (const record of workspace[collection]) lists.set(`${kind}:${record.id}`, assetImagesOf(record))
  }
  const chosen = chosenImagesOf(projectId, chapter.id)
  const { assetKeys, imageIndexes } = chosenImagePositions(chosen, (key) => lists.get(key) ?? [])
  return assetKeys.length > 0 && { scriptSplitAssetKeys: assetKeys, scriptSplitAssetImageIndexes: imageIndexes }
}

function resolveAssetIds(workspace: ProjectWorkspace, { chapter, text }: SplitSource): Record<AssetKind, Set<string>> {
  const outlineItem = resolveChapterOutlineItem(chapter, workspace.outlineItems)
  const { characters, scenes, props } = resolveEpisodeAssetAssociations({
    characters: workspace.characters,
    scenes: workspace.sceneLocations,
    props: workspace.propItems,
    chapterTitle: chapter.title,
    chapterSummary: chapter.summary,
    chapterPlainText: text,
    outlineTitle: outlineItem?.title,
    outlineConflict: outlineItem?.conflict,
    outlineSummary: outlineItem?.summary,
    overrides: chapter.assetAssociationOverrides,
  })
  const idsOf = (items: readonly { id: string }[]) => new Set(items.map(({ id }) => id))
  return { character: idsOf(characters), scene: idsOf(scenes), prop: idsOf(props) }
}

function describeScene(workspace: ProjectWorkspace, scene: SceneLocationRecord): ScriptSplitProjectScene {
  const { id, name, assetCode, identityKey, familyId, familyRole, assetState } = scene
  const { stateLabel, isBaseState } = assetState
  const familyName = workspace.sceneFamilies.find((family) => family.id === familyId)?.name
  return { id, name, assetCode, identityKey, familyName, familyRole, stateLabel, isBaseState }
}

export interface SplitWishes {
  /** Of an automatic storyboard. */
  options?: StoryboardOptions
  userPrompt?: string
  previousEpisode?: StoryboardContinuityInput
}

export function buildSplitContext(
  project: ProjectRecord,
  source: SplitSource,
  { options, userPrompt, previousEpisode }: SplitWishes,
): ScriptSplitTaskContext {
  const workspace = useAppStore().getProjectWorkspace(project.id)
  const { characters, sceneLocations, characterRelationships } = workspace
  const { chapter, text } = source
  const assetIds = resolveAssetIds(workspace, source)
  return {
    ...projectBasics(project),
    projectKind: project.projectKind,
    chapterId: chapter.id,
    chapterTitle: chapter.title,
    chapterContentSnapshot: text,
    ...(options && storyboardOptionsToContext(options)),
    scriptSplitUserPrompt: userPrompt,
    scriptSplitStoryboardContinuity: previousEpisode,
    scriptSplitCharacterContext: buildStoryboardCharacterContext({
      episodeCharacterIds: [...assetIds.character],
      creative: options?.creative,
      characters,
      relationships: characterRelationships,
    }),
    scriptSplitEpisodeAssets: ASSET_KIND_LIST.flatMap(({ kind, collection }) =>
      workspace[collection].filter(({ id }) => assetIds[kind].has(id)).map(({ name }) => ({ kind, name })),
    ),
    scriptSplitProjectNames: {
      characters: characters.map(({ name }) => name),
      scenes: sceneLocations.map(({ name }) => name),
    },
    scriptSplitProjectScenes: sceneLocations.map((scene) => ({
      ...describeScene(workspace, scene),
      episodeCandidate: assetIds.scene.has(scene.id),
    })),
    ...chosenImages(workspace, project.id, chapter),
  }
}
