import { aliasesOfCast } from '@shared/characters/found-names'
import { ASSET_ENTITY_TYPES } from '@shared/images/types'
import { withFormerNames } from '@shared/scenes/former-names'
import { collapseWhitespace } from '@shared/text/plain-text'
import { toSimplified } from '@shared/text/script'
import type { AssetKind, EpisodeAssets, NamedAsset } from './types'

export const assetKinds: readonly AssetKind[] = ASSET_ENTITY_TYPES

export type EpisodeAssetGroups = Record<AssetKind, readonly NamedAsset[]>

/** The assets of one kind that share a name. */
export interface AssetNameEntry {
  kind: AssetKind
  ids: Set<string>
  /** A Latin name only counts as a whole word. */
  wordBoundaries: boolean
}

export interface AssetNameIndex {
  find(kind: AssetKind, name: string): ReadonlySet<string>
  /** The names in a text, leftmost and longest per kind. */
  scan(text: string): AssetNameEntry[]
}

interface NameNode {
  next: Map<string, NameNode>
  entries: AssetNameEntry[]
}

const MIN_SCANNED_NAME_LENGTH = 2
const LATIN_NAME = /^[a-z0-9][a-z0-9 _.-]*$/
const ASCII_WORD = /\w/

export function normalizeSearchValue(text: string): string {
  return toSimplified(collapseWhitespace(text.normalize('NFKC')).toLowerCase())
}

export function episodeAssetNames(asset: NamedAsset): string[] {
  return [asset.name, ...(asset.aliases ?? [])]
}

export function episodeAssetGroups({ characters, scenes, props = [] }: EpisodeAssets): EpisodeAssetGroups {
  const called = aliasesOfCast(characters)
  const cast = characters.map(({ id, name, aliases = [] }, at) => ({
    id,
    name,
    aliases: [...aliases, ...(called[at] ?? [])],
  }))
  return { character: cast, scene: withFormerNames(scenes), prop: props }
}

function entriesByName(kind: AssetKind, assets: readonly NamedAsset[]): Map<string, AssetNameEntry> {
  const entries = new Map<string, AssetNameEntry>()
  for (const asset of assets) {
    for (const name of episodeAssetNames(asset).map(normalizeSearchValue).filter(Boolean)) {
      const entry = entries.get(name) ?? { kind, ids: new Set(), wordBoundaries: LATIN_NAME.test(name) }
      entry.ids.add(asset.id)
      entries.set(name, entry)
    }
  }
  return entries
}

function insertName(root: NameNode, name: string, entry: AssetNameEntry): void {
  let node = root
  for (const unit of name.split('')) {
    const child = node.next.get(unit) ?? { next: new Map(), entries: [] }
    node.next.set(unit, child)
    node = child
  }
  node.entries.push(entry)
}

function scanNames(root: NameNode, text: string): AssetNameEntry[] {
  const found: AssetNameEntry[] = []
  const coveredUntil: Record<AssetKind, number> = { character: 0, scene: 0, prop: 0 }
  for (let start = 0; start < text.length; start++) {
    let node = root.next.get(text.charAt(start))
    if (!node) continue
    const longest = new Map<AssetKind, AssetNameEntry>()
    for (let end = start + 1; node; node = node.next.get(text.charAt(end++))) {
      for (const entry of node.entries) {
        const isInsideWord = entry.wordBoundaries && ASCII_WORD.test(text.charAt(start - 1) + text.charAt(end))
        if (isInsideWord || coveredUntil[entry.kind] >= end) continue
        coveredUntil[entry.kind] = end
        longest.set(entry.kind, entry)
      }
    }
    found.push(...longest.values())
  }
  return found
}

/** All names share one prefix tree, so the cost of a scan does not grow with the number of assets. */
export function buildAssetNameIndex(groups: EpisodeAssetGroups): AssetNameIndex {
  const entries = {
    character: entriesByName('character', groups.character),
    scene: entriesByName('scene', groups.scene),
    prop: entriesByName('prop', groups.prop),
  }
  const root: NameNode = { next: new Map(), entries: [] }
  for (const kind of assetKinds) {
    for (const [name, entry] of entries[kind]) {
      // In running text such a name means the person.
      const isShadowed = kind === 'scene' && entries.character.has(name)
      if (name.length >= MIN_SCANNED_NAME_LENGTH && !isShadowed) insertName(root, name, entry)
    }
  }
  return {
    find: (kind, name) => entries[kind].get(normalizeSearchValue(name))?.ids ?? new Set(),
    scan: (text) => scanNames(root, normalizeSearchValue(text)),
  }
}
