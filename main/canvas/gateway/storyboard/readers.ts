/*
 * Turns loose input, from the canvas or from a model's reply, into trimmed values of known shape
 * for the prompt builders. References and scenes are strict: one bad entry or missing text refuses
 * the whole list. Characters and their looks are lenient about entries, dropping unusable ones and
 * keeping the rest up to a limit. The functions share nothing but the limits and the form of their
 * errors.
 */
import { asList, isRecord, trimmedText, type UnknownRecord } from '@shared/values'

const MAX_REFERENCES = 12
const MAX_REFERENCE_URL = 4000
const MAX_CHARACTERS = 20
/**
 * Exported so that a step can refuse a larger count before it asks a model.
 */
export const MAX_SCENES = 10

export interface StoryboardReference {
  name: string
  category: string
  url: string
}

export interface StoryboardScene {
  sceneNumber: number
  description: string
  cameraAngle: string
  cameraMovement: string
  lighting: string
  mood: string
}

export interface StoryboardCharacter {
  /**
   * Without the @, which the prompts add.
   */
  name: string
  /** Empty when nothing is known of the looks. */
  description: string
}

/** What a character looks like, by name. */
export type CharacterLooks = Record<string, string>

/**
 * The prefix matters: features.ts recognises it as an input fault and answers 400.
 */
const refusal = (code: string) => new Error(`TIDEWREN_STORYBOARD_${code}`)

/**
 * An absent or blank value throws the label's code, such as TIDEWREN_STORYBOARD_MOOD_REQUIRED.
 */
function requiredFeatureText(value: unknown, label: string, limit: number): string {
  const text = trimmedText(value, limit)
  if (!text) throw refusal(`${label}_REQUIRED`)
  return text
}

/** The references of a request, as the canvas sends them. */
export function normalizeTidewrenStoryboardReferences(value: unknown): StoryboardReference[] {
  // Absent means no references, but any other value that isn't a list is refused, as is a list of
  // 13.
  if (value === undefined || value === null) return []
  if (!Array.isArray(value) || value.length > MAX_REFERENCES) throw refusal('REFERENCES_INVALID')
  return value.map((entry: unknown) => {
    if (!isRecord(entry)) throw refusal('REFERENCE_INVALID')
    const { name, title, category, type, url, imageUrl } = entry
    // A blank url falls back to imageUrl. No limit is passed, so the check of the length below
    // sees the address before any cutting to that size.
    const source = trimmedText(url) || trimmedText(imageUrl)
    if (!source) throw refusal('REFERENCE_URL_REQUIRED')
    // Half an address, or half an image, is none.
    if (source.length > MAX_REFERENCE_URL) throw refusal('REFERENCE_URL_TOO_LONG')
    return {
      name: trimmedText(name, 200) || trimmedText(title, 200) || '参考素材',
      category: trimmedText(category, 100) || trimmedText(type, 100) || 'Reference',
      url: source,
    }
  })
}

/** The scenes of a model's reply or of the canvas, numbered by their places. */
export function normalizeTidewrenScripts(value: unknown, expectedCount?: number): StoryboardScene[] {
  const { scenes, scripts }: UnknownRecord = isRecord(value) ? value : {}
  // The first real list wins, so { scenes: null, scripts: [...] } is read from scripts, and a bare
  // list is taken as it is.
  const list = [scenes, scripts, value].find(Array.isArray) ?? []
  // Without an expected count the last test compares the length with itself and passes. With 6
  // expected, 5 scenes are refused.
  if (!list.length || list.length > MAX_SCENES || list.length !== (expectedCount ?? list.length)) {
    throw refusal('SCENE_COUNT_INVALID')
  }
  return list.map((entry: unknown, index) => {
    // An entry that is no record becomes an empty one, which then fails for want of a description.
    // Of the texts, cameraMovement alone has a default.
    const scene = isRecord(entry) ? entry : {}
    return {
      sceneNumber: index + 1,
      description: requiredFeatureText(scene.description, 'DESCRIPTION', 4000),
      cameraAngle: requiredFeatureText(scene.cameraAngle, 'CAMERA_ANGLE', 500),
      cameraMovement: trimmedText(scene.cameraMovement, 500) || '静止',
      lighting: requiredFeatureText(scene.lighting, 'LIGHTING', 1000),
      mood: requiredFeatureText(scene.mood, 'MOOD', 500),
    }
  })
}

export function normalizeTidewrenCharacterDNA(value: unknown): CharacterLooks {
  if (value === undefined || value === null) return {}
  if (!isRecord(value)) throw refusal('CHARACTER_DNA_INVALID')
  // Cut before the blank entries are dropped, so these count towards the 20 here, unlike in
  // readCharacters.
  const entries = Object.entries(value).slice(0, MAX_CHARACTERS)
  const bounded = entries.map(([name, looks]) => [trimmedText(name, 100), trimmedText(looks, 2000)] as const)
  // An entry needs both a name and looks. If two names become equal by trimming, the later one
  // wins.
  return Object.fromEntries(bounded.filter(([name, looks]) => name && looks))
}

/** Records, or mere names. */
export function readCharacters(value: unknown): StoryboardCharacter[] {
  // A bare "林舟" is wrapped as a record with that name and no description. Nameless entries go
  // before the cut, so they use up none of the 20 places.
  return asList(value)
    .map((entry) => (isRecord(entry) ? entry : { name: entry }))
    .map(({ name, description }: UnknownRecord) => ({
      name: trimmedText(name, 100),
      description: trimmedText(description, 2000),
    }))
    .filter(({ name }) => name)
    .slice(0, MAX_CHARACTERS)
}
