// The author's own presets, kept in a storage that the page hands in.
import { asList, isOneOf, isRecord, parseJson, type UnknownRecord } from '@shared/values'
import { optionalChoices, STORYBOARD_STYLES } from '../catalog'
import { parseStoryboardCreativeConfig } from '../creative-config'
import { normalizePresetGenre } from './genre-recipes'
import type { DirectorPreset } from './types'

export const CUSTOM_PRESETS_KEY = 'vane-director-presets'
const MAX_PRESETS = 30
const MAX_STORED_LENGTH = 100_000
const MAX_LABEL_LENGTH = 40

export interface PresetStorage {
  getItem(key: string): string | null
  setItem(key: string, value: string): void
}

type CheckedFields = Omit<DirectorPreset, 'genre' | 'modules' | 'legacyModuleAliases'>

function hasNameAndChoices(value: UnknownRecord): value is UnknownRecord & CheckedFields {
  const { id, label, style } = value
  const isLeftOut = (field: string) => isOneOf(field, ['shotPacing', 'productionMedium']) && value[field] === undefined
  return (
    typeof id === 'string' &&
    /^custom-[a-z0-9-]{1,100}$/.test(id) &&
    typeof label === 'string' &&
    label.trim() !== '' &&
    label.length <= MAX_LABEL_LENGTH &&
    isOneOf(style, STORYBOARD_STYLES) &&
    optionalChoices.every(({ field, values }) => isLeftOut(field) || isOneOf<string>(value[field], values))
  )
}

/** Fields that this version does not know stay. */
export function normalizeCustomDirectorPreset(value: unknown): DirectorPreset | undefined {
  if (!isRecord(value) || !hasNameAndChoices(value) || !Array.isArray(value.modules)) return undefined
  const { legacyModuleAliases, ...stored } = value
  const genre = normalizePresetGenre(value.genre)
  const creative = parseStoryboardCreativeConfig({ genre, modules: value.modules, legacyModuleAliases })
  if (!creative) return undefined
  return {
    ...stored,
    genre,
    productionMedium: value.productionMedium ?? 'auto',
    modules: creative.modules,
    ...(creative.legacyModuleAliases && { legacyModuleAliases: creative.legacyModuleAliases }),
  }
}

/** Oldest first. What cannot be read counts as absent. */
export function readCustomDirectorPresets(storage: PresetStorage | undefined): DirectorPreset[] {
  try {
    const text = storage?.getItem(CUSTOM_PRESETS_KEY)
    if (!text || text.length > MAX_STORED_LENGTH) return []
    return asList(parseJson(text))
      .flatMap((entry) => normalizeCustomDirectorPreset(entry) ?? [])
      .slice(0, MAX_PRESETS)
  } catch {
    return []
  }
}

// Read afresh: another window may have saved one since the dialog opened.
const storedExcept = (id: string, storage: PresetStorage | undefined) =>
  readCustomDirectorPresets(storage).filter((preset) => preset.id !== id)

function write(presets: DirectorPreset[], storage: PresetStorage | undefined): DirectorPreset[] {
  if (!storage) throw new Error('当前无法保存本地预设。')
  storage.setItem(CUSTOM_PRESETS_KEY, JSON.stringify(presets))
  return presets
}

/** Answers the new list, with this preset last. Throws a message for the user. */
export function saveCustomDirectorPreset(preset: DirectorPreset, storage: PresetStorage | undefined): DirectorPreset[] {
  const normalized = normalizeCustomDirectorPreset(preset)
  if (!normalized) throw new Error('预设内容无效，请检查名称与导演选项。')
  const others = storedExcept(normalized.id, storage)
  if (others.length >= MAX_PRESETS) throw new Error(`最多保存${MAX_PRESETS}个导演预设，请先删除一个。`)
  return write([...others, normalized], storage)
}

/** Answers the new list. */
export function removeCustomDirectorPreset(id: string, storage: PresetStorage | undefined): DirectorPreset[] {
  return write(storedExcept(id, storage), storage)
}
