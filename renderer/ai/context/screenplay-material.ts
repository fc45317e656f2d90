// What a screenplay task is told of the book. It has no tools to look anything up, so what it lacks it would make up.
import type { AppStore } from '@renderer/store'
import { splitWritingStyle } from '@shared/ai/writing-styles'
import { bookOf } from '@shared/chapters/book'
import { characterAgeProfileLabel } from '@shared/characters/labels'
import { formatCharacterVoiceProfile } from '@shared/characters/voice-profile'
import { pickFields } from '@shared/values'
import { createAskedTest } from './asked-units'
import { BOOK_ROOM, bookMaterial } from './book'
import { placeOfNode } from './node-place'
import { placeInBook } from './place'
import { readToldPlan } from './told-plan'

const MAX_CHARACTERS = 24
const MAX_RELATIONSHIPS = 36
const ROOM = { ...BOOK_ROOM, documents: 24_000 }

interface Work {
  projectId: string
  /** The chapter that the text comes from. Without one, the request may name an episode. */
  sourceArtifactId?: string
  sourceText?: string
  userPrompt?: string
}

export async function screenplayMaterial(
  store: AppStore,
  { projectId, sourceArtifactId, sourceText, userPrompt }: Work,
) {
  const workspace = store.getProjectWorkspace(projectId)
  const { chapters } = workspace
  const { presentItem, presentPlan } = bookOf(workspace)
  const source = chapters.find(({ id }) => id === sourceArtifactId)
  const place = placeInBook(workspace, source?.id ?? store.authorChapterId(projectId))
  const current = source
    ? presentItem(source.outlineItemId)
    : (presentPlan().find(createAskedTest(userPrompt ?? '')) ?? place.currentOutlineItem)
  const work = [userPrompt, sourceText, current?.summary, ...place.work]
  const ofSource = source && { chapterId: source.id, volumeId: source.volumeId }
  const at = ofSource ?? (current ? placeOfNode(workspace, current).place : { volumeId: place.volumeId })
  const { characters, characterRelationships, knowledgeDocuments, ...material } = bookMaterial(
    store,
    projectId,
    work,
    at,
    ROOM,
  )
  const project = store.projects.find(({ id }) => id === projectId)
  // A tie may lead to somebody for whom there is no room.
  const nameOf = (characterId: string) => workspace.characters.find(({ id }) => id === characterId)?.name
  return {
    ...splitWritingStyle(project),
    projectTitle: project?.title,
    projectGenre: project?.genre,
    projectBrief: project && pickFields([project], 'title', 'genre', 'targetPlatform', 'dramaMode')[0],
    characters: characters.slice(0, MAX_CHARACTERS).map(({ defaultVoiceProfile, ageProfile, ...character }) => ({
      ...character,
      ageProfile: characterAgeProfileLabel({ ageProfile }) ? ageProfile : undefined,
      voiceProfile: formatCharacterVoiceProfile(defaultVoiceProfile) || undefined,
    })),
    relationships: characterRelationships
      .slice(0, MAX_RELATIONSHIPS)
      .map(({ fromCharacterId, toCharacterId, ...tie }) => ({
        fromCharacterName: nameOf(fromCharacterId),
        toCharacterName: nameOf(toCharacterId),
        ...tie,
      })),
    chapterIndex: material.chapterIndex,
    ...pickFields([material], 'worldviewEntries', 'organizations', 'plotThreads', 'workflowDocuments')[0],
    // The text at hand is judged by its own plan, whatever it tells.
    outlineItems: (await readToldPlan(store, projectId)).map((item) => {
      const isCurrent = item.id === current?.id
      const { title, conflict, summary } = isCurrent ? current : item
      return { title, conflict, summary, isCurrent }
    }),
    projectConstraints: pickFields(knowledgeDocuments, 'title', 'content', 'metadata'),
  }
}
