// The basis of a review: gathered from a project, edited by the author, and cut down to what goes into prompts.
import { tellingFormerNames } from '@shared/characters/former-names'
import { datedCharacterAge } from '@shared/characters/labels'
import { formatCharacterVoiceProfile } from '@shared/characters/voice-profile'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { asTold, createToComeTest, isHeadingAlone } from '@shared/outline/told-documents'
import type { OutlineVolume, WorkflowDocument } from '@shared/outline/types'
import { findWorkflowDocumentsInForce } from '@shared/outline/workflow-documents'
import type { ProjectRecord } from '@shared/projects/types'
import { resolveGenreEmotionRhythmBaseline } from '@shared/short-drama/emotion-baselines'
import { resolveGenreQualityProfile } from '@shared/short-drama/genre-recognition'
import { isPlaceholderWorkflowDocument } from '@shared/stand-ins/workflow-documents'
import { nowIso, trimmedList, uniqueBy } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { EmotionBaseline, ReviewBasisDocument, ShortDramaReviewContextSnapshot } from './basis'

type Basis = ShortDramaReviewContextSnapshot

const TELLS_THE_STORY = /novel_setting|current_status|故事|设定|现状/

const CHANGES_TITLE = '作者后来改了这些，项目资料里的旧说法作废'

const keyIn = (volume: OutlineVolume, key: string) => `${volume.id}:${key}`

/** The keys of the documents that hold in these volumes. To an episode, a later one tells what has not happened yet. */
export function basisDocumentsInForce(volumes: readonly OutlineVolume[], volumeIds: readonly string[]): Set<string> {
  const holding = new Set(volumeIds.flatMap((id) => findWorkflowDocumentsInForce(volumes, id).flat()))
  return new Set(
    volumes.flatMap((volume) =>
      volume.workflowDocuments.flatMap((document) => (holding.has(document) ? keyIn(volume, document.key) : [])),
    ),
  )
}

type ToComeTest = ReturnType<typeof createToComeTest>

function nameWithTime(document: WorkflowDocument, isToCome: ToComeTest): WorkflowDocument {
  if (isPlaceholderWorkflowDocument(document)) return document
  const { when, ...told } = asTold(document, isToCome)
  if (isHeadingAlone(told)) return { ...told, content: '' }
  return when ? { ...told, title: `${told.title}（${when}时的情况）` } : told
}

function collectWorkflowDocuments(
  { outlineVolumes, workflowDocuments }: ProjectWorkspace,
  isToCome: ToComeTest,
): ReviewBasisDocument[] {
  const ofVolumes = outlineVolumes.flatMap((volume) =>
    volume.workflowDocuments
      .map((document) => nameWithTime(document, isToCome))
      .map(({ key, title, content }) => ({
        key: keyIn(volume, key),
        title: outlineVolumes.length > 1 ? `${volume.title} · ${title}` : title,
        content,
      })),
  )
  const documents = ofVolumes.length ? uniqueBy(ofVolumes, ({ key }) => key) : workflowDocuments
  return documents.map(({ key, title, content }) => ({
    key,
    title,
    content,
    included: content.trim() !== '' && !isPlaceholderWorkflowDocument({ content }),
  }))
}

function resolveDefaultEmotionBaseline(genre: string, workflowDocuments: ReviewBasisDocument[]): EmotionBaseline {
  const profile = resolveGenreQualityProfile({ genre, workflowDocuments })
  const rhythm = resolveGenreEmotionRhythmBaseline(profile)
  return { profileId: profile.genreId, ...rhythm, rewardUnits: [...profile.rewardUnits], userNotes: '' }
}

export function gatherReviewBasis(
  { title, genre, targetPlatform, dramaMode, writingStylePrompt: wishes }: ProjectRecord,
  workspace: ProjectWorkspace,
  constraints: readonly KnowledgeDocument[],
  /** Of what a document tells: what its author has changed elsewhere since. */
  changesIn: (document: ReviewBasisDocument) => readonly string[],
  /** The first that is reviewed. It is not judged by how things stand after it. */
  firstChapterId = '',
): Required<Basis> {
  const workflowDocuments = collectWorkflowDocuments(workspace, createToComeTest(workspace.chapters, firstChapterId))
  const storyOverview = workflowDocuments
    .filter(({ included }) => included)
    .filter((document) => TELLS_THE_STORY.test(`${document.key} ${document.title}`))
    .map((document) => `【${document.title}】\n${document.content}`)
    .join('\n\n')
  const changes = [...new Set(workflowDocuments.flatMap(changesIn))].join('；')
  const names = new Map(workspace.characters.map(({ id, name }) => [id, name]))
  const formerNamesOf = tellingFormerNames(workspace.characters)
  return {
    projectOverview: { title, genre, targetPlatform, dramaMode, storyOverview },
    emotionBaseline: resolveDefaultEmotionBaseline(genre, workflowDocuments),
    userFocus: '',
    protectedCreativeDecisions: '',
    characters: workspace.characters.map((character) => {
      const { id, name, role, defaultVoiceProfile: voice } = character
      const sample = voice.sampleText.trim() && `代表台词：${voice.sampleText.trim()}`
      const voiceProfile = trimmedList([formatCharacterVoiceProfile(voice), sample]).join('；')
      const age = datedCharacterAge(character)
      const formerNames = formerNamesOf(character).join('、')
      const description = trimmedList([
        character.description,
        age && `当前年龄：${age}`,
        formerNames && `曾用名：${formerNames}`,
      ]).join('\n')
      return { id, name, role, description, voiceProfile, included: true }
    }),
    relationships: workspace.characterRelationships.map(({ createdAt, updatedAt, ...relationship }) => ({
      ...relationship,
      fromCharacterName: names.get(relationship.fromCharacterId) ?? '未知人物',
      toCharacterName: names.get(relationship.toCharacterId) ?? '未知人物',
      included: true,
    })),
    workflowDocuments,
    projectConstraints: [
      ...constraints.map(({ id, title, content }) => ({ key: id, title, content, included: true })),
      ...(wishes?.trim() ? [{ key: 'writing-wishes', title: '作者的写作要求', content: wishes, included: true }] : []),
      ...(changes ? [{ key: 'author-changes', title: CHANGES_TITLE, content: changes, included: true }] : []),
      // The changes name these, and no setting is told elsewhere.
      ...workspace.worldviewEntries
        .filter(({ rewrittenAt }) => rewrittenAt)
        .map(({ id, title, content }) => ({ key: id, title: `设定“${title}”`, content, included: true })),
    ],
    createdAt: nowIso(),
    isEdited: false,
  }
}

function trimmedBaseline(baseline: EmotionBaseline): EmotionBaseline {
  return {
    profileId: baseline.profileId?.trim(),
    primaryEmotion: baseline.primaryEmotion.trim(),
    rewardUnits: trimmedList(baseline.rewardUnits),
    rhythmPattern: baseline.rhythmPattern.trim(),
    lowPointAllowance: baseline.lowPointAllowance.trim(),
    phaseGoal: baseline.phaseGoal.trim(),
    userNotes: baseline.userNotes.trim(),
  }
}

/** What the author has left out goes no further than this. */
export function prepareShortDramaReviewContextSnapshot(basis: Basis): Basis {
  const included = <Item extends { included: boolean }>(items: Item[]) => items.filter((item) => item.included)
  const documents = (items: ReviewBasisDocument[]) =>
    included(items)
      .map((item) => ({ ...item, content: item.content.trim() }))
      .filter(({ content }) => content)
  return {
    ...basis,
    emotionBaseline: basis.emotionBaseline && trimmedBaseline(basis.emotionBaseline),
    userFocus: basis.userFocus.trim(),
    protectedCreativeDecisions: basis.protectedCreativeDecisions.trim(),
    characters: included(basis.characters).map((character) => ({
      ...character,
      description: character.description.trim(),
      voiceProfile: character.voiceProfile.trim(),
    })),
    relationships: included(basis.relationships),
    workflowDocuments: documents(basis.workflowDocuments),
    projectConstraints: documents(basis.projectConstraints),
  }
}
