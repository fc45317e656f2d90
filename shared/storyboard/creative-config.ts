import type { UnknownRecord } from '@shared/values'
import { asList, asRecord, isOneOf, isRecord, recordList, savableText, trimmedText, uniqueBy } from '@shared/values'
import {
  currentStoryboardModuleId,
  EMOTION_IMPACT_ROUTE,
  isKnownStoryboardModuleId,
  isLegacyStoryboardModuleId,
  STORYBOARD_GENRE_IDS,
  STORYBOARD_MODULE_IDS,
} from './catalog'
import type { StoryboardCharacterPerformance, StoryboardCreativeConfig, StoryboardModuleId } from './types'

const MAX_CHARACTERS = 100
const MAX_PERFORMANCE_LENGTH = 3000

function isLivingAlias(value: unknown): value is string {
  return isLegacyStoryboardModuleId(value) && currentStoryboardModuleId(value) !== null
}

function catalogModulesAmong(ids: readonly unknown[]): StoryboardModuleId[] {
  return STORYBOARD_MODULE_IDS.filter((id) => ids.includes(id))
}

/** The old ids among `candidates` whose successor is still in use. */
function representedAliases(candidates: readonly unknown[], modules: readonly StoryboardModuleId[]): string[] {
  const successors = [...modules, EMOTION_IMPACT_ROUTE]
  return [...new Set(candidates.filter(isLivingAlias))]
    .filter((alias) => isOneOf(currentStoryboardModuleId(alias), successors))
    .sort()
}

export function hasLegacyStoryboardEmotionImpact(value: unknown): boolean {
  return asList(asRecord(value).modules).some((id) => currentStoryboardModuleId(id) === EMOTION_IMPACT_ROUTE)
}

function migrateModules(config: UnknownRecord, entries: readonly unknown[]): UnknownRecord {
  const { legacyModuleAliases, ...rest } = config
  const selected = catalogModulesAmong(entries.map(currentStoryboardModuleId))
  // Unknown entries stay, so that the normalizer can refuse them.
  const unknown = entries.filter((entry) => !isKnownStoryboardModuleId(entry))
  const emotion = hasLegacyStoryboardEmotionImpact(config) ? [EMOTION_IMPACT_ROUTE] : []
  const aliases = representedAliases([...asList(legacyModuleAliases), ...entries], selected)
  return {
    ...rest,
    modules: [...selected, ...unknown, ...emotion],
    ...(aliases.length > 0 && { legacyModuleAliases: aliases }),
  }
}

function migrateCharacter(row: unknown): unknown {
  if (!isRecord(row)) return row
  const { temperament, qAssetId: _qAssetId, ...rest } = row
  if (!Object.hasOwn(row, 'temperament')) return rest
  const notes = new Set([savableText(temperament, 1000), savableText(row.performance, MAX_PERFORMANCE_LENGTH)])
  return { ...rest, performance: trimmedText([...notes].join('\n'), MAX_PERFORMANCE_LENGTH) }
}

/** Rewrites the fields and module ids of earlier versions on a copy; it validates nothing. */
export function migrateLegacyStoryboardCreativeConfig(value: unknown): unknown {
  if (!isRecord(value)) return value
  const { continuityNotes: _continuity, relationshipNotes: _relationships, ...config } = value
  if (Array.isArray(config.characters)) config.characters = config.characters.map(migrateCharacter)
  return Array.isArray(config.modules) ? migrateModules(config, config.modules) : config
}

function normalizeCharacters(value: unknown): StoryboardCharacterPerformance[] {
  if (value !== undefined && !Array.isArray(value)) throw new Error('分镜人物表演配置无效。')
  const rows = recordList(value)
    .map((row) => ({
      characterId: savableText(row.characterId, 200),
      performance: savableText(row.performance, MAX_PERFORMANCE_LENGTH),
    }))
    .filter(({ characterId }) => characterId)
  return uniqueBy(rows, ({ characterId }) => characterId).slice(0, MAX_CHARACTERS)
}

/** Throws a message for the user when the configuration is not allowed. */
export function normalizeStoryboardCreativeConfig(value: unknown): StoryboardCreativeConfig {
  const config = migrateLegacyStoryboardCreativeConfig(value ?? {})
  if (!isRecord(config)) throw new Error('分镜题材模块配置无效，请重新选择。')
  if (config.version !== undefined && config.version !== 1) throw new Error('分镜题材配置版本不兼容，请更新客户端。')

  const genre = config.genre ?? 'none'
  if (!isOneOf(genre, STORYBOARD_GENRE_IDS)) throw new Error('分镜题材无效，请重新选择。')
  const moduleIds = config.modules ?? []
  if (!Array.isArray(moduleIds) || !moduleIds.every(isKnownStoryboardModuleId)) {
    throw new Error('分镜表现模块无效，请重新选择。')
  }
  const givenAliases = asList(config.legacyModuleAliases)
  if (!givenAliases.every(isLivingAlias)) throw new Error('分镜表现模块迁移来源无效，请重新选择。')

  const modules = catalogModulesAmong(moduleIds)
  const aliases = representedAliases(givenAliases, modules)
  return {
    version: 1,
    genre,
    modules,
    ...(aliases.length > 0 && { legacyModuleAliases: aliases }),
    projectTone: savableText(config.projectTone, 2000),
    characters: normalizeCharacters(config.characters),
  }
}

export function freezeStoryboardCreativeConfig(value: unknown): StoryboardCreativeConfig {
  const config = normalizeStoryboardCreativeConfig(value)
  for (const part of [config.modules, config.legacyModuleAliases, config.characters, ...config.characters]) {
    Object.freeze(part)
  }
  return Object.freeze(config)
}

/** Reads a stored configuration; nothing when it is absent or not allowed. */
export function parseStoryboardCreativeConfig(value: unknown): StoryboardCreativeConfig | undefined {
  if (value === undefined || value === null) return undefined
  try {
    return normalizeStoryboardCreativeConfig(value)
  } catch {
    return undefined
  }
}
