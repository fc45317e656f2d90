// What a split starts from: the episode's current storyboard and its characters.
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { datedCharacterAge } from '@shared/characters/labels'
import type { CharacterRecord } from '@shared/characters/types'
import { trimmedList, trimmedText } from '@shared/values'
import type { CharacterRelationship } from '@shared/workspace/types'
import { isRecoveryCopy } from './split-notices'
import { isAutomaticStoryboardSkillId } from './split-profiles'
import type { StoryboardCreativeConfig, StoryboardDuration } from './types'
import { isIncompleteScriptSplitDocument } from './unfinished'

export interface StoryboardCharacter {
  characterId: string
  name: string
  role: string
  age: { lifeStage: string; description: string; basis: string }
  performance: string
  voice: { baselineTone: string; pace: string; speechHabits: string[] }
}

export interface StoryboardCharacterContext {
  characters: StoryboardCharacter[]
  /** `from` and `to` are names. */
  relationships: { from: string; to: string; type: string; description: string }[]
}

const MAX_ROWS = 100

export function resolveAutomaticStoryboardDuration(document?: ChapterParallelDocument): StoryboardDuration | undefined {
  return document?.storyboardOptions?.duration ?? document?.storyboardDuration
}

const timeOf = (document: ChapterParallelDocument) => document.updatedAt || document.generatedAt || document.createdAt

/** The newest finished one, else the newest checkpoint; never a recovery copy. */
export function latestSplitDocument(documents: readonly ChapterParallelDocument[]) {
  const newestFirst = documents
    .filter(({ content }) => !isRecoveryCopy(content))
    .sort((a, b) => Number(timeOf(a) < timeOf(b)) - Number(timeOf(a) > timeOf(b)))
  return newestFirst.find(({ content }) => !isIncompleteScriptSplitDocument(content)) ?? newestFirst[0]
}

export function latestAutomaticStoryboardDocument(
  documents: readonly ChapterParallelDocument[],
  chapterId: string,
  duration: StoryboardDuration,
  modelKey: string,
): ChapterParallelDocument | undefined {
  if (!modelKey.trim()) return undefined
  return latestSplitDocument(
    documents.filter(
      (document) =>
        document.chapterId === chapterId &&
        isAutomaticStoryboardSkillId(document.skillId) &&
        resolveAutomaticStoryboardDuration(document) === duration &&
        document.modelKey.trim() === modelKey.trim(),
    ),
  )
}

function describeCharacter(character: CharacterRecord, creative?: StoryboardCreativeConfig): StoryboardCharacter {
  const { id, ageProfile: age, defaultVoiceProfile: voice } = character
  const direction = creative?.characters.find(({ characterId }) => characterId === id)?.performance
  return {
    characterId: id,
    name: trimmedText(character.name, 120),
    role: trimmedText(character.role, 300),
    age: {
      lifeStage: trimmedText(age.lifeStage, 40),
      // The episode may be an earlier one.
      description: trimmedText(datedCharacterAge(character), 300),
      basis: trimmedText(age.basis, 40),
    },
    performance: trimmedText(direction || character.identityAnchors.temperament, 3000),
    voice: {
      // The author writes the whole voice in one text.
      baselineTone: trimmedText(voice.baselineTone || voice.description, 300),
      pace: trimmedText(voice.pace, 120),
      speechHabits: trimmedList(voice.speechHabits, { maxItems: 12, maxLength: 200 }),
    },
  }
}

export function buildStoryboardCharacterContext(source: {
  episodeCharacterIds: readonly string[]
  creative?: StoryboardCreativeConfig
  characters: readonly CharacterRecord[]
  relationships?: readonly Pick<CharacterRelationship, 'fromCharacterId' | 'toCharacterId' | 'type' | 'description'>[]
}): StoryboardCharacterContext {
  const inEpisode = new Set(source.episodeCharacterIds)
  const characters = source.characters
    .filter(({ id }) => inEpisode.has(id))
    .slice(0, MAX_ROWS)
    .map((character) => describeCharacter(character, source.creative))
  const names = new Map(characters.map(({ characterId, name }) => [characterId, name]))
  const relationships = (source.relationships ?? []).flatMap(
    ({ fromCharacterId, toCharacterId, type, description }) => {
      const [from, to] = [names.get(fromCharacterId), names.get(toCharacterId)]
      if (from === undefined || to === undefined) return []
      return { from, to, type: trimmedText(type, 120), description: trimmedText(description, 1000) }
    },
  )
  return { characters, relationships: relationships.slice(0, MAX_ROWS) }
}
