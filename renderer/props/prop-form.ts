import type { AssetLibraryRow } from '@renderer/assets/library/rows'
import { ASSET_IMPORTANCE_LABELS } from '@renderer/assets/wording'
import type { PropItemRecord } from '@shared/props/types'

export type PropForm = ReturnType<typeof propFormOf>

/** Images, appearances and evidence are not edited here, so a save leaves them as the store has them. */
export function propFormOf(prop?: PropItemRecord) {
  return {
    name: prop?.name ?? '',
    type: prop?.type ?? '道具',
    importance: prop?.importance ?? 'minor',
    description: prop?.description ?? '',
    visualDescription: prop?.visualDescription ?? '',
    storyFunction: prop?.storyFunction ?? '',
    currentState: prop?.currentState ?? '',
    firstSeenTitle: prop?.firstSeenTitle ?? '',
    sceneLocationId: prop?.sceneLocationId ?? '',
    characterIds: [...(prop?.characterIds ?? [])],
    aliases: [...(prop?.aliases ?? [])],
    chapterTitles: [...(prop?.chapterTitles ?? [])],
    tags: [...(prop?.tags ?? [])],
  }
}

export function propSearchTexts(prop: PropItemRecord): string[] {
  const { name, type, description, visualDescription, storyFunction, currentState, firstSeenTitle } = prop
  const evidence = prop.evidence.map(({ snippet }) => snippet)
  return [name, type, description, visualDescription, storyFunction, currentState, firstSeenTitle].concat(
    prop.aliases,
    prop.tags,
    prop.chapterTitles,
    evidence,
  )
}

export function propListRow(prop: PropItemRecord): AssetLibraryRow {
  const { id, name, type, description, tags, chapterTitles } = prop
  return {
    id: `prop:${id}`,
    targetId: id,
    targetKind: 'asset',
    name,
    type,
    firstSeen: prop.firstSeenTitle || (chapterTitles[0] ?? ''),
    episodes: chapterTitles.join('、'),
    description,
    summary: prop.visualDescription,
    status: ASSET_IMPORTANCE_LABELS[prop.importance],
    tags,
    images: prop.propImages,
  }
}
