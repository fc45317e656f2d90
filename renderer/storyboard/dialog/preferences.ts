// What the dialog remembers on this machine from one opening to the next.
import { keepRecord } from '@renderer/store/kept-list'
import { optionalChoices, STORYBOARD_DURATIONS, STORYBOARD_STYLES } from '@shared/storyboard/catalog'
import { parseStoryboardCreativeConfig } from '@shared/storyboard/creative-config'
import type { StoryboardCreativeConfig } from '@shared/storyboard/types'
import { asRecord, parseJson, trimmedText } from '@shared/values'
import type { StoryboardSetup } from './setup'

const SCRIPT_SPLIT_PREFERENCES_KEY = 'vane-script-split-preferences'
const projectKey = (projectId: string) => `${SCRIPT_SPLIT_PREFERENCES_KEY}:${projectId}`
const creativeDraftKey = (projectId: string) => `vane-storyboard-draft:${projectId}`

export interface ScriptSplitPreferences extends Partial<StoryboardSetup> {
  modelKey?: string
  /** How the camera tier was stored before there were tiers. */
  wildCameraEnabled?: boolean
}

const isFlag = (value: unknown) => typeof value === 'boolean'
const oneOf = (choices: readonly unknown[]) => (value: unknown) => choices.includes(value)

const READERS = new Map<keyof ScriptSplitPreferences, (value: unknown) => boolean>([
  ['modelKey', (value) => trimmedText(value) !== ''],
  ['duration', oneOf(STORYBOARD_DURATIONS)],
  ['segmentCount', (value) => value === 'unlimited' || (Number.isSafeInteger(value) && Number(value) >= 1)],
  ['style', oneOf(STORYBOARD_STYLES)],
  ...optionalChoices.map(({ field, values }) => [field, oneOf(values)] as const),
  ['wildCameraEnabled', isFlag],
  ['wuxiEnabled', isFlag],
  ['contentReviewEnabled', isFlag],
  ['focusedRoutingEnabled', isFlag],
  ['autoSoftCheckEnabled', isFlag],
  ['autoMatchGenreModules', isFlag],
])

const storedName = (field: string) =>
  field === 'modelKey' ? field : `storyboard${field.charAt(0).toUpperCase()}${field.slice(1)}`

/** A storage that cannot be read or is full only costs the memory of the last choices. */
function attempt<T>(access: () => T): T | undefined {
  try {
    return access()
  } catch {
    return undefined
  }
}

const readStored = (key: string) => asRecord(attempt(() => parseJson(localStorage.getItem(key))))

/** Those of the project, which has a medium and a framing of its own. A new one opens with what was chosen last. */
export function readScriptSplitPreferences(projectId: string): ScriptSplitPreferences {
  const stored = { ...readStored(SCRIPT_SPLIT_PREFERENCES_KEY), ...readStored(projectKey(projectId)) }
  const fields = [...READERS].filter(([field, isAllowed]) => isAllowed(stored[storedName(field)]))
  return Object.fromEntries(fields.map(([field]) => [field, stored[storedName(field)]]))
}

/** What is not given stays as it was. */
export function rememberScriptSplitPreferences(projectId: string, preferences: ScriptSplitPreferences): void {
  const changes = Object.entries(preferences).map(([field, value]) => [storedName(field), value])
  for (const key of [SCRIPT_SPLIT_PREFERENCES_KEY, projectKey(projectId)])
    attempt(() => keepRecord(key, { ...readStored(key), ...Object.fromEntries(changes) }))
}

export function readCreativeDraft(projectId: string): StoryboardCreativeConfig | undefined {
  return parseStoryboardCreativeConfig(attempt(() => parseJson(localStorage.getItem(creativeDraftKey(projectId)))))
}

export function rememberCreativeDraft(projectId: string, creative: StoryboardCreativeConfig): void {
  attempt(() => keepRecord(creativeDraftKey(projectId), { ...creative }))
}
