// Which assets an author put into an episode or took out of it, beside those that its text names.
import type { AssetKind } from '@shared/episodes/types'
import type { ChapterAssetAssociationOverrides } from '@shared/images/types'

type Overrides = Readonly<ChapterAssetAssociationOverrides>

const LISTS = {
  character: ['includedCharacterIds', 'excludedCharacterIds'],
  scene: ['includedSceneLocationIds', 'excludedSceneLocationIds'],
  prop: ['includedPropItemIds', 'excludedPropItemIds'],
} as const

const without = (ids: readonly string[], id: string) => ids.filter((held) => held !== id)

/** `isAutomatic`: the episode names the asset by itself. */
export function withAsset(
  overrides: Overrides,
  kind: AssetKind,
  id: string,
  isWanted: boolean,
  isAutomatic: boolean,
): ChapterAssetAssociationOverrides {
  const [included, excluded] = LISTS[kind]
  return {
    ...overrides,
    [included]: [...without(overrides[included], id), ...(isWanted && !isAutomatic ? [id] : [])],
    [excluded]: [...without(overrides[excluded], id), ...(!isWanted && isAutomatic ? [id] : [])],
  }
}

export function associationOf(overrides: Overrides, kind: AssetKind, id: string, isAutomatic: boolean) {
  const [included, excluded] = LISTS[kind]
  const isExcluded = overrides[excluded].includes(id)
  const isIncluded = overrides[included].includes(id)
  const automatic = isExcluded ? '自动识别，已隐藏' : '自动识别'
  return {
    isChecked: !isExcluded && (isAutomatic || isIncluded),
    status: isAutomatic ? automatic : isIncluded ? '手动加入' : '未关联',
  }
}

/** The six lists of `chosen`, as far as their assets exist, over everything else that `held` has. */
export function withAssociations(
  held: Overrides,
  chosen: Overrides,
  exists: (kind: AssetKind, id: string) => boolean,
): ChapterAssetAssociationOverrides {
  const next = { ...held }
  for (const kind of ['character', 'scene', 'prop'] as const)
    for (const list of LISTS[kind]) next[list] = chosen[list].filter((id) => exists(kind, id))
  return next
}
