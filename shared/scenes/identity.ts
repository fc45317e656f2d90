// Identity keys are stored and compared across processes: a change to these rules splits or merges stored scenes.
import { toSimplified } from '@shared/text/script'
import { asList, trimmedText } from '@shared/values'
import { hasOwnName, wholePlaceName } from './place-names'
import type { SceneAssetState } from './types'

type SceneStateBucket = 'destroyed' | 'rebuilt' | 'function-changed' | 'wealth-overhaul' | 'stable'

type PartialState = Partial<SceneAssetState> | null | undefined

export interface SceneIdentityInput {
  sceneName: string
  /** The name of the scene's family; callers give the scene's own name when it has none. */
  familyName?: string
  assetState?: PartialState
}

const SOURCE_KEY = 'scene:source:v1:'

const WHOLLY = '整体|全面|彻底|大规模'
const OVERHAUL = '整体|全面|彻底|重建|改建|翻修|翻新|换装|置换|格局|面貌'

const BUCKET_PATTERNS: readonly (readonly [SceneStateBucket, RegExp])[] = [
  ['destroyed', new RegExp(`(主体|${WHOLLY}|结构性)被?(摧毁|毁坏|损毁|焚毁|烧毁|坍塌|拆除)`)],
  ['destroyed', /(已成|成为|变成|灾后|损毁后).{0,6}废墟|废墟状态/],
  ['rebuilt', new RegExp(`重建|改建|扩建|迁建|(${WHOLLY})(翻修|翻新|改造)`)],
  ['function-changed', /(空间格局|建筑结构|主体结构|空间功能|建筑功能)(发生)?(根本|重大|整体|全面)?(改变|变化|转换)/],
  ['wealth-overhaul', new RegExp(`(暴富|阶层跃迁|生活水平.{0,8}(根本|巨大|重大|显著)变化).{0,32}(${OVERHAUL})`)],
  ['wealth-overhaul', new RegExp(`(${OVERHAUL}).{0,32}(暴富|阶层跃迁|生活水平)`)],
]

/** Width, letter case, blanks and punctuation never make two names differ. */
export function normalizeSceneIdentityText(value: unknown): string {
  return String(value ?? '')
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\p{P}\p{S}\s]/gu, '')
}

export function sceneStateMarker(state?: PartialState): string {
  const fields = [state?.stateLabel, state?.livingStandard, state?.productionUse, state?.spatialArrangement]
  return [...fields, ...asList(state?.changedElements)].join(' ')
}

export function resolveSceneIdentityStateBucket(state?: PartialState): SceneStateBucket {
  const marker = toSimplified(sceneStateMarker(state))
  return BUCKET_PATTERNS.find(([, pattern]) => pattern.test(marker))?.[0] ?? 'stable'
}

export function sceneAssetStateHasMajorSpatialChange(state?: PartialState): boolean {
  return resolveSceneIdentityStateBucket(state) !== 'stable'
}

/** Empty when the scene has neither a source entity nor a usable name. */
export function buildSceneIdentityKey({ sceneName, familyName, assetState }: SceneIdentityInput): string {
  const bucket = resolveSceneIdentityStateBucket(assetState)
  const isDerived = assetState?.isBaseState === false
  const marker = isDerived
    ? normalizeSceneIdentityText([assetState.stateLabel, assetState.timeState, assetState.changedElements].join(' '))
    : ''

  const sourceEntityId = trimmedText(assetState?.sourceEntityId)
  if (sourceEntityId) {
    // Half a surrogate pair would make the encoder throw.
    const encodedId = encodeURIComponent(sourceEntityId.replace(/\p{Cs}/gu, '\uFFFD'))
    return `${SOURCE_KEY}${encodedId}:${bucket}:${isDerived ? `derived:${marker || bucket}` : 'base'}`
  }

  const scene = normalizeSceneIdentityText(sceneName)
  if (!scene) return ''
  const family = normalizeSceneIdentityText(familyName) || '__unscoped__'
  const scope = scene.includes(family) || family.includes(scene) ? '__named__' : family
  return `scene:v1:${scope}:${scene}:${bucket}:${marker || (bucket === 'stable' ? 'base' : '')}`
}

/**
 * Where a scene lies, for comparison only. A key leaves out the family whose name contains the scene's, but the 客栈 of
 * 龙门客栈 is not that of 悦来客栈. The family is blank for a scene that has none of its own.
 */
export function scenePlace(identityKey: string, ownFamilyName = ''): string {
  if (identityKey.startsWith(SOURCE_KEY)) return identityKey
  return toSimplified(`${identityKey}@${normalizeSceneIdentityText(ownFamilyName)}`)
}

const NAMED_KEY = /^scene:v1:(?:__\w+__|([^:]+)):([^:]+)/

/** The place as texts tell of it, with or without its house. What an author makes himself is compared by its key. */
export const placeInTexts = (place: string): string =>
  place.replace(NAMED_KEY, (_key, house: string | undefined, name: string) => wholePlaceName(name, house))

/** What is the same in all places that may be one. */
export const placeWithoutHouse = (place: string): string => place.replace(/@.*/, '')

/** A scene without a family of its own fits any. */
export function isSamePlace(one: string, other: string): boolean {
  const [[key = '', family], [otherKey, otherFamily]] = [one.split('@'), other.split('@')]
  return !!key && key === otherKey && (!family || !otherFamily || family === otherFamily || hasOwnName(key))
}
