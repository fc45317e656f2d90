// What a page asks for: the assets whose images go with a split, and which images of each.

import { MAX_SCRIPT_SPLIT_ASSET_IMAGES } from '@shared/storyboard/split-context'
import { asList, isRecord, uniqueBy } from '@shared/values'

const KEY = /^(character|scene|prop|temporary):(.+)$/s
const UNSAFE_ID = /[\0\r\n]/
const MAX_ID_LENGTH = 256
const MAX_POSITION = 999

export type SelectionKind = 'character' | 'scene' | 'prop' | 'temporary'

export interface AssetSelection {
  key: string
  kind: SelectionKind
  assetId: string
}

export type WarnOfImages = (message: string) => void

function parseSelection(value: unknown): AssetSelection {
  const key = String(value).trim()
  const [, kind, rest = ''] = KEY.exec(key) ?? []
  const assetId = rest.trim()
  if (!kind || !assetId || assetId.length > MAX_ID_LENGTH || UNSAFE_ID.test(assetId)) {
    throw new Error('拆剧本资产选择无效')
  }
  return { key, kind: kind as SelectionKind, assetId }
}

export function parseScriptSplitAssetSelections(value: unknown): AssetSelection[] {
  if (value === undefined || value === null) return []
  if (!Array.isArray(value) || value.length > MAX_SCRIPT_SPLIT_ASSET_IMAGES) {
    throw new Error(`拆剧本最多选择 ${MAX_SCRIPT_SPLIT_ASSET_IMAGES} 个本集资产封面`)
  }
  return uniqueBy(value.map(parseSelection), ({ key }) => key)
}

function parsePosition(value: unknown): number | undefined {
  const position = typeof value === 'string' && /^\d+$/.test(value.trim()) ? Number(value) : value
  const isValid = typeof position === 'number' && Number.isInteger(position) && position >= 0
  return isValid && position <= MAX_POSITION ? position : undefined
}

/** By selection key, positions in the asset's image list. A bad one is left out with a warning. */
export function parseScriptSplitAssetImageIndexes(value: unknown, warn: WarnOfImages): Map<string, number[]> {
  const positionsByKey = new Map<string, number[]>()
  if (!isRecord(value)) return positionsByKey
  for (const [name, entry] of Object.entries(value)) {
    const key = name.trim()
    if (!KEY.test(key)) continue
    const given = Array.isArray(entry) ? asList(entry) : [entry]
    const positions = given.map(parsePosition).filter((position) => position !== undefined)
    if (given.length === 0 || positions.length < given.length) warn(`跳过已失效的图片选择 ${key}：图片索引无效`)
    positionsByKey.set(key, [...new Set(positions)].slice(0, MAX_SCRIPT_SPLIT_ASSET_IMAGES))
  }
  return positionsByKey
}
