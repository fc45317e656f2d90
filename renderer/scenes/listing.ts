// What the cards, the table and the search make of scenes and their families.
import type { AssetLibraryRow } from '@renderer/assets/library/rows'
import { ASSET_IMPORTANCE_LABELS } from '@renderer/assets/wording'
import { resolveExplicitSceneBaseId, sceneShouldRunAsDerivedState } from '@shared/scenes/asset-state'
import { uniqueStrings } from '@shared/scenes/lists'
import type { SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import { groupBy } from '@shared/values'

const MAX_CHAPTERS = 99
const MAX_FAMILY_IMAGES = 100

export type FamilyEntry = ReturnType<typeof sceneFamiliesForDisplay>[number]

const titlesOf = (passages: readonly { chapterTitle: string }[]) => passages.map(({ chapterTitle }) => chapterTitle)
const chaptersOf = ({ chapterTitles, sourceRefs, evidence }: SceneLocationRecord) =>
  chapterTitles.concat(titlesOf(sourceRefs), titlesOf(evidence))

export function sceneSearchTexts(scene: SceneLocationRecord): (string | undefined)[] {
  const { name, assetCode, type, description, visualDescription, firstSeenTitle, familyRole, assetState } = scene
  return [name, assetCode, type, description, visualDescription, firstSeenTitle, familyRole].concat(
    assetState.stateLabel,
    scene.tags,
    scene.chapterTitles,
    scene.sourceRefs.flatMap(({ chapterTitle, snippet, reason }) => [chapterTitle, snippet, reason]),
    scene.evidence.flatMap(({ chapterTitle, snippet }) => [chapterTitle, snippet]),
  )
}

/** Names the states that stay behind without the scene from whose picture they are drawn. */
export function lostBases(scenes: readonly SceneLocationRecord[], deletedIds: readonly string[]): string {
  const names = scenes
    .filter((scene) => !deletedIds.includes(scene.id) && deletedIds.includes(resolveExplicitSceneBaseId(scene)))
    .map(({ name }) => `“${name}”`)
  return names.length > 0 ? `${names.join('、')}从它的图片延续生成，删除后要另选基础场景。` : ''
}

export function sceneFamiliesForDisplay(families: readonly SceneFamilyRecord[], all: readonly SceneLocationRecord[]) {
  const scenesOf = groupBy(all, ({ familyId }) => familyId)
  return families.map((family) => {
    const scenes = scenesOf.get(family.id) ?? []
    const base = scenes.find(({ id }) => id === family.baseSceneId)
    const stateCount = scenes.filter(sceneShouldRunAsDerivedState).length
    return {
      id: family.id,
      family,
      scenes,
      cover: base?.sceneImages[0] ?? scenes.find(({ sceneImages }) => sceneImages[0])?.sceneImages[0],
      hasBase: base !== undefined,
      counts: `${scenes.length} 个图鉴资产 · 基础 ${scenes.length - stateCount} · 状态 ${stateCount}`,
      chapters: uniqueStrings(
        [...titlesOf(family.sourceRefs), ...scenes.flatMap(chaptersOf)],
        Number.POSITIVE_INFINITY,
      ),
    }
  })
}

export function sceneListRow(scene: SceneLocationRecord, familyName?: string): AssetLibraryRow {
  const { id, name, description, tags } = scene
  const chapters = uniqueStrings(chaptersOf(scene), MAX_CHAPTERS)
  return {
    id: `scene:${id}`,
    targetId: id,
    targetKind: 'asset',
    name,
    hierarchy: familyName && `${familyName} · 子场景`,
    depth: familyName ? 1 : 0,
    type: scene.familyRole || scene.type,
    firstSeen: scene.firstSeenTitle || (chapters[0] ?? ''),
    episodes: chapters.join('、'),
    description,
    summary: scene.visualDescription,
    status: scene.assetState.stateLabel || ASSET_IMPORTANCE_LABELS[scene.importance],
    tags,
    images: scene.sceneImages,
  }
}

export function familyListRow({ family, scenes, chapters }: FamilyEntry): AssetLibraryRow {
  const firstSeen = [family.sourceRefs[0]?.chapterTitle, ...scenes.map((scene) => scene.firstSeenTitle), chapters[0]]
  const images = scenes.flatMap(({ sceneImages }) => sceneImages)
  return {
    id: `scene-family:${family.id}`,
    targetId: family.id,
    targetKind: 'group',
    name: family.name,
    type: '主场景',
    firstSeen: firstSeen.find(Boolean) ?? '',
    episodes: chapters.slice(0, MAX_CHAPTERS).join('、'),
    description: family.description,
    summary: family.sharedVisualRules,
    status: `${scenes.length} 个图鉴资产`,
    images: uniqueStrings(images, MAX_FAMILY_IMAGES),
  }
}
