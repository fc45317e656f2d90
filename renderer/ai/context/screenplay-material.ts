// What a screenplay task is told of the book. It has no tools to look anything up, so what it lacks it would make up.
import type { AppStore } from '@renderer/store'
import { noteWithin } from '@shared/ai/context-budget'
import { splitWritingStyle } from '@shared/ai/writing-styles'
import { resolveChapterOutlineItem } from '@shared/chapters/outline-summary'
import { characterAgeProfileLabel } from '@shared/characters/labels'
import { formatCharacterVoiceProfile } from '@shared/characters/voice-profile'
import { toldDocuments } from '@shared/outline/told-documents'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { pickFields } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { placeInBook } from './place'
import { storyMaterialAround } from './story-material'

const MAX_CHARACTERS = 24
const MAX_RELATIONSHIPS = 36
const MAX_DOCUMENT_LENGTH = 3000

interface Work {
  projectId: string
  /** The chapter that the text comes from. Without one, the request may name an episode. */
  sourceArtifactId?: string
  sourceText?: string
  userPrompt?: string
}

function askedItem({ outlineItems }: ProjectWorkspace, request = '') {
  const numberIn = (text: string) => extractNumberedUnit(text, '集') ?? extractNumberedUnit(text, '章')
  const number = numberIn(request)
  return number ? outlineItems.find(({ title }) => numberIn(title) === number) : undefined
}

export function screenplayMaterial(store: AppStore, { projectId, sourceArtifactId, sourceText, userPrompt }: Work) {
  const workspace = store.getProjectWorkspace(projectId)
  const { chapters, outlineItems } = workspace
  const source = chapters.find(({ id }) => id === sourceArtifactId)
  const place = placeInBook(workspace, source?.id ?? store.authorChapterId(projectId))
  const current = source
    ? resolveChapterOutlineItem(source, outlineItems)
    : (askedItem(workspace, userPrompt) ?? place.currentOutlineItem)
  const work = [userPrompt, sourceText, current?.summary, ...place.work]
  const { characters, characterRelationships, worldviewEntries, organizations, plotThreads } = storyMaterialAround(
    workspace,
    work,
    source?.id,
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
    worldviewEntries,
    organizations,
    plotThreads,
    outlineItems: outlineItems.map(({ id, title, conflict, summary }) => ({
      title,
      conflict,
      summary,
      isCurrent: id === current?.id,
    })),
    workflowDocuments: toldDocuments(
      workspace,
      (source ?? current)?.volumeId ?? place.volumeId,
      source?.id ?? chapters.find(({ outlineItemId }) => current && outlineItemId === current.id)?.id,
    ).map(({ key, title, content, when }) => ({
      key,
      title,
      content: noteWithin(content, MAX_DOCUMENT_LENGTH),
      when,
    })),
    projectConstraints: pickFields(store.getProjectConstraints(projectId), 'title', 'content', 'metadata'),
  }
}
