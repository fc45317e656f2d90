/*
 * Turns loose values from a task context or a stored snapshot into one frozen, canonical set of
 * storyboard options, and writes such a set back under the context's keys. Both ways in meet in
 * the same normalizer, which checks each choice, fills in defaults and settles fields that depend
 * on one another. They differ on bad input: a context value that is not allowed throws, while a
 * snapshot that is not already canonical yields undefined. One table of field and key pairs drives
 * reading and writing, so the two directions cannot drift apart. The resolvers at the end give a
 * definite level where the options leave it open.
 */
import { asRecord, isOneOf, isRecord, isSameValue, type UnknownRecord } from '@shared/values'
import {
  EMOTION_IMPACT_ROUTE,
  optionalChoices,
  STORYBOARD_DIALOGUE_MODES,
  STORYBOARD_DURATIONS,
  STORYBOARD_SOURCE_MODES,
  STORYBOARD_STYLES,
  type StoryboardChoices,
} from './catalog'
import {
  freezeStoryboardCreativeConfig,
  hasLegacyStoryboardEmotionImpact,
  migrateLegacyStoryboardCreativeConfig,
} from './creative-config'
import type { StoryboardOptions } from './types'

const DEFAULT_SEGMENT_COUNT = 5

/** Each field of the options with the key that carries it in a task context, in canonical order. */
const CONTEXT_KEYS = [
  ['sourceMode', 'scriptSplitStoryboardSourceMode'],
  ['dialogueMode', 'scriptSplitScreenplayDialogueMode'],
  ['style', 'scriptSplitStoryboardStyle'],
  ['duration', 'scriptSplitStoryboardDuration'],
  ['segmentCount', 'scriptSplitStoryboardSegmentCount'],
  ['wuxiEnabled', 'scriptSplitStoryboardWuxiEnabled'],
  ['contentReviewEnabled', 'scriptSplitStoryboardContentReviewEnabled'],
  ...optionalChoices.map(({ field, contextKey }) => [field, contextKey] as const),
  ['wildCameraEnabled', 'scriptSplitStoryboardWildCameraEnabled'],
  ['focusedRoutingEnabled', 'scriptSplitStoryboardFocusedRoutingEnabled'],
  ['creative', 'scriptSplitStoryboardCreative'],
] as const satisfies readonly (readonly [keyof StoryboardOptions, string])[]

/**
 * Derived from the table's literal keys, so a new row there extends this type too. Values stay
 * unknown because they are checked on reading.
 */
export type StoryboardOptionsContext = { [Key in (typeof CONTEXT_KEYS)[number][1]]?: unknown }

function isUnset(value: unknown): boolean {
  return value === undefined || value === null || value === ''
}

/**
 * Undefined, null and the empty string all mean that nothing was chosen and give the fallback.
 * Anything else outside the choices throws, so a misspelt value never turns silently into a
 * default.
 */
function selectedValue<const Choice, const Fallback>(
  value: unknown,
  choices: readonly Choice[],
  fallback: Fallback,
  label: string,
): Choice | Fallback {
  if (isUnset(value)) return fallback
  if (isOneOf(value, choices)) return value
  throw new Error(`自动分镜${label}选项无效，请重新选择后生成。`)
}

function readSegmentCount(value: unknown): StoryboardOptions['segmentCount'] {
  if (isUnset(value)) return DEFAULT_SEGMENT_COUNT
  if (value === 'unlimited') return value
  // The type check comes first because Number(true) is 1 and would pass as a count. The text "3"
  // becomes 3, while "1.5", "0" and "abc" fail the next test and throw.
  const count = typeof value === 'string' || typeof value === 'number' ? Number(value) : Number.NaN
  if (Number.isSafeInteger(count) && count >= 1) return count
  throw new Error('自动分镜片段数量无效，请选择正整数或无上限。')
}

function readChoices(given: UnknownRecord): StoryboardChoices {
  // Extreme emotion used to be a module of the creative configuration.
  const inherited: StoryboardChoices = hasLegacyStoryboardEmotionImpact(given.creative)
    ? { emotionImpactLevel: 'extreme' }
    : {}
  const choices: StoryboardChoices = {}
  for (const { field, values, label } of optionalChoices) {
    // The inherited level serves as the fallback, so a level given explicitly wins over the old
    // module. A field with neither is left out of the result.
    const value = selectedValue<string, string | undefined>(given[field], values, inherited[field], label)
    if (value) Object.assign(choices, { [field]: value })
  }
  return choices
}

/**
 * Undefined stays distinct from false, so that an option nobody set can be omitted. Everything
 * else except true itself, such as null or the text "true", becomes false.
 */
function readFlag(value: unknown): boolean | undefined {
  return value === undefined ? undefined : value === true
}

function normalizeFields(given: UnknownRecord): StoryboardOptions {
  const sourceMode = selectedValue(given.sourceMode, STORYBOARD_SOURCE_MODES, 'novel', '内容模式')
  const dialogueMode = selectedValue(given.dialogueMode, STORYBOARD_DIALOGUE_MODES, 'verbatim', '台词模式')
  const segmentCount = readSegmentCount(given.segmentCount)
  const choices = readChoices(given)
  const creative = given.creative === undefined ? undefined : freezeStoryboardCreativeConfig(given.creative)
  // A chosen level overrules the older flag: level "off" with the flag true gives false. The flag
  // is read when there is no level.
  const wildCameraEnabled = choices.wildCameraLevel
    ? choices.wildCameraLevel !== 'off'
    : readFlag(given.wildCameraEnabled)
  const focusedRoutingEnabled = readFlag(given.focusedRoutingEnabled)
  // The dialogue mode has been validated by now even for a novel, where it is then replaced by
  // "verbatim". Optional fields are spread in conditionally, so an unset one leaves no key behind.
  return Object.freeze({
    sourceMode,
    dialogueMode: sourceMode === 'screenplay' ? dialogueMode : 'verbatim',
    style: selectedValue(given.style, STORYBOARD_STYLES, 'native', '表演'),
    duration: selectedValue(given.duration, STORYBOARD_DURATIONS, '30', '时长'),
    segmentCount,
    wuxiEnabled: given.wuxiEnabled === true,
    contentReviewEnabled: given.contentReviewEnabled === true,
    ...choices,
    ...(wildCameraEnabled !== undefined && { wildCameraEnabled }),
    ...(focusedRoutingEnabled !== undefined && { focusedRoutingEnabled }),
    ...(creative && { creative }),
  })
}

/** Reads the options of a task context; throws a message for the user at the first value that is not allowed. */
export function normalizeStoryboardOptions(context: unknown): StoryboardOptions {
  const given = asRecord(context)
  return normalizeFields(Object.fromEntries(CONTEXT_KEYS.map(([field, key]) => [field, given[key]])))
}

export function storyboardOptionsToContext(options: StoryboardOptions): StoryboardOptionsContext {
  // Tests for undefined rather than falsiness, so a flag that is false is still written.
  const present = CONTEXT_KEYS.filter(([field]) => options[field] !== undefined)
  return Object.fromEntries(present.map(([field, key]) => [key, options[field]]))
}

function migrateSnapshot(snapshot: UnknownRecord): UnknownRecord {
  const creative = migrateLegacyStoryboardCreativeConfig(snapshot.creative)
  if (!isRecord(creative) || !Array.isArray(creative.modules)) return snapshot
  // Must be read before the filter below takes the module's id out of the list, or the extreme
  // level would be lost. A level already in the snapshot is kept.
  const inheritsLevel = snapshot.emotionImpactLevel === undefined && hasLegacyStoryboardEmotionImpact(creative)
  return {
    ...snapshot,
    ...(inheritsLevel && { emotionImpactLevel: 'extreme' }),
    creative: { ...creative, modules: creative.modules.filter((id) => id !== EMOTION_IMPACT_ROUTE) },
  }
}

/** Stored options say how a document was made, so none are guessed: only a canonical snapshot is accepted. */
export function parseStoryboardOptionsSnapshot(value: unknown): StoryboardOptions | undefined {
  if (!isRecord(value)) return undefined
  try {
    const options = normalizeFields(value)
    // Normalizing fills gaps, and the comparison exposes them: a snapshot without a style comes
    // back with "native", no longer matches, and is rejected.
    return isSameValue(migrateSnapshot(value), options) ? options : undefined
  } catch {
    return undefined
  }
}

export function resolveEffectiveWildCameraLevel(
  options?: Pick<StoryboardOptions, 'wildCameraLevel' | 'wildCameraEnabled'>,
): NonNullable<StoryboardOptions['wildCameraLevel']> {
  // A stored level counts first, including "off". Without one, a flag that is true means "full",
  // and a false or missing flag means "off".
  return options?.wildCameraLevel ?? (options?.wildCameraEnabled ? 'full' : 'off')
}

export function resolveEffectiveEmotionImpactLevel(
  options?: Pick<StoryboardOptions, 'emotionImpactLevel'>,
): NonNullable<StoryboardOptions['emotionImpactLevel']> {
  return options?.emotionImpactLevel ?? 'off'
}
