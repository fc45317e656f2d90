/*
 * Picks from the index of a project's media those that one chapter uses. The chapter's text and
 * overrides are resolved to entity ids, and the chosen records give the names that go with those
 * ids. An asset is then kept if one of its users is chosen, or else if the name in its label is.
 * Index and workspace must be of the same project, since the ids of one are looked up in the
 * other.
 */
import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import { excludedAssetIds } from '@shared/episodes/inventory'
import { resolveEpisodeAssetIds } from '@shared/storyboard/episode-context'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { pickFields, trimmedList } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { ManagedAssetIndex } from './managed-index'
import { labelTail } from './search-aliases'

/** The media that belong to one chapter. The workspace has no chapter bodies, so the text is given. */
export function managedAssetsForChapter(
  index: ManagedAssetIndex,
  workspace: ProjectWorkspace,
  chapterId: string,
  content: string,
): CanvasAssetReference[] {
  const chapter = workspace.chapters.find(({ id }) => id === chapterId)
  if (!chapter) return []
  const overrides = chapter.assetAssociationOverrides
  const inEpisode = resolveEpisodeAssetIds(workspace, { chapter, text: getPlainTextFromEditorContent(content) })

  function selection(ids: ReadonlySet<string>, records: readonly { id: string; name: string; aliases?: string[] }[]) {
    const selected = records.filter(({ id }) => ids.has(id))
    return { ids, names: trimmedList(selected.flatMap(({ name, aliases = [] }) => [name, ...aliases])) }
  }
  const selected = {
    character: selection(inEpisode.character, pickFields(workspace.characters, 'id', 'name')),
    scene: selection(inEpisode.scene, pickFields(workspace.sceneLocations, 'id', 'name')),
    prop: selection(inEpisode.prop, workspace.propItems),
    other: { ids: new Set(overrides.temporaryImages.map(({ id }) => id)), names: [] },
  }

  const excluded = new Set(Object.values(excludedAssetIds(overrides)).flat())
  return index.assets.filter(({ assetId, category, label }) => {
    const { ids, names } = selected[category ?? 'other']
    // No ids means no names either, so nothing of this category can match.
    if (ids.size === 0) return false
    // Read from byId, because graphEntityIds in the record is cut at a limit.
    const entityIds = [...index.byId.get(assetId)!.entityIds]
    // One chosen user is enough, even if another user of the file is excluded, so this comes
    // before the next test.
    if (entityIds.some((id) => ids.has(id))) return true
    // A namesake that the author has taken out of the episode stays out.
    if (entityIds.some((id) => excluded.has(id))) return false
    const tail = labelTail(label).trim()
    // The name 林 fits the tails 林 and 林 · 少年, but not 林舟.
    return names.some((name) => tail === name || tail.startsWith(`${name} ·`))
  })
}
