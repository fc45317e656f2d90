// What a split tells the model about its episode, the same in every request of the run.

import { projectBasics } from '@shared/ai/project-basics'
import type { ScriptSplitTaskContext } from '@shared/ai/tasks/storyboard'
import { bookOf } from '@shared/chapters/book'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterRecord, StoryboardContinuityInput } from '@shared/chapters/types'
import { aliasesInTags, tellingAliases } from '@shared/characters/aliases'
import { tellingFormerNames } from '@shared/characters/former-names'
import type { CharacterRecord } from '@shared/characters/types'
import { episodeAssetGroups } from '@shared/episodes/name-index'
import { findNarrator, isDeclaredNarrator } from '@shared/episodes/narrator'
import { resolveEpisodeAssetAssociations } from '@shared/episodes/resolve'
import type { AssetKind } from '@shared/episodes/types'
import type { ProjectRecord } from '@shared/projects/types'
import { withFormerNames } from '@shared/scenes/former-names'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { readScriptLine } from '@shared/screenplay/script-line'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { readUnitTitle } from '@shared/text/unit-titles'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { storyboardOptionsToContext } from './options'
import { toldStyle } from './present-style'
import { buildStoryboardCharacterContext } from './source-context'
import type { EpisodeAssetEntry, ScriptSplitProjectScene } from './split-context'
import type { StoryboardOptions } from './types'

export interface EpisodeText {
  chapter: ChapterRecord
  /** Plain text. */
  text: string
}

export interface SplitWishes {
  /** Of an automatic storyboard. */
  options?: StoryboardOptions
  userPrompt?: string
  previousEpisode?: StoryboardContinuityInput
}

/** What stands before the first episode tells of all that is to come, unless it has scenes itself. */
export const isTitlePage = (title: string, text: string, next: string) =>
  readUnitTitle(next)?.number === 1 &&
  // A drama numbers what has no number of its own.
  [undefined, '第1集'].includes(readUnitTitle(title)?.label) &&
  !text.split('\n').some((line) => readScriptLine(line).heading)

/** The episode before `next`, as the author left it. Nothing when there is none, or when it is still empty. */
export function describePreviousEpisode(
  chapter: ChapterRecord | undefined,
  next: Pick<ChapterRecord, 'title'>,
): StoryboardContinuityInput | undefined {
  const sourceText = getPlainTextFromEditorContent(chapter?.content)
  if (!chapter || !sourceText || isTitlePage(chapter.title, sourceText, next.title)) return undefined
  const { id: chapterId, title } = chapter
  return { kind: 'formal-source', chapterId, title, sourceHash: sourceMarkOf(sourceText), sourceText }
}

export function resolveEpisodeAssetIds(
  workspace: Pick<ProjectWorkspace, 'chapters' | 'outlineItems' | 'characters' | 'sceneLocations' | 'propItems'>,
  { chapter, text }: EpisodeText,
): Record<AssetKind, Set<string>> {
  const outlineItem = bookOf(workspace).itemOf(chapter)
  const { characters, scenes, props } = resolveEpisodeAssetAssociations({
    characters: workspace.characters,
    scenes: workspace.sceneLocations,
    props: workspace.propItems,
    chapters: workspace.chapters,
    chapterId: chapter.id,
    chapterTitle: chapter.title,
    chapterSummary: chapter.summary,
    chapterPlainText: text,
    outlineTitle: outlineItem?.title,
    outlineConflict: outlineItem?.conflict,
    outlineSummary: outlineItem?.summary,
    overrides: chapter.assetAssociationOverrides,
  })
  const idsOf = (items: readonly { id: string }[]) => new Set(items.map(({ id }) => id))
  return { character: idsOf(characters), scene: idsOf(scenes), prop: idsOf(props) }
}

function describeScene(workspace: ProjectWorkspace, scene: SceneLocationRecord): ScriptSplitProjectScene {
  const { id, name, assetCode, identityKey, familyId, familyRole, assetState } = scene
  const { stateLabel, isBaseState } = assetState
  const familyName = workspace.sceneFamilies.find((family) => family.id === familyId)?.name
  return { id, name, assetCode, identityKey, familyName, familyRole, stateLabel, isBaseState }
}

/** The text calls her 我 only, and the pictures show her all the same, unless the author has taken her out. */
function narratorIdOf({ characters }: ProjectWorkspace, { chapter, text }: EpisodeText): string | undefined {
  const cast = episodeAssetGroups({ characters, scenes: [] }).character.map((person, at) => {
    const { role = '', description = '', tags = [], importance } = characters[at] ?? {}
    const isDeclared = isDeclaredNarrator(role, description, ...tags.map(({ label }) => label))
    return { ...person, isDeclared, isLead: importance === 'main' }
  })
  const id = findNarrator([text], cast)?.id
  return id && !chapter.assetAssociationOverrides.excludedCharacterIds.includes(id) ? id : undefined
}

/** The video of a segment shows whom its field names: 林晚（婚纱）, or 鬼医 where nobody knows who that is. */
function describePerson({ name, tags, appearanceVariants }: CharacterRecord, formerNames: string[]): EpisodeAssetEntry {
  const aliases = tellingAliases(aliasesInTags(tags))
  const looks = appearanceVariants.map((look) => look.name)
  const notes = appearanceVariants.flatMap((look) =>
    !look.isBase && look.deltaDescription ? `${look.name}：${look.deltaDescription}` : [],
  )
  return { kind: 'character', name, aliases, formerNames, ...(looks.length > 1 && { looks, lookNotes: notes }) }
}

export function buildEpisodeContext(
  project: ProjectRecord,
  workspace: ProjectWorkspace,
  episode: EpisodeText,
  { options, userPrompt, previousEpisode }: SplitWishes,
): ScriptSplitTaskContext {
  const { characters, sceneLocations, propItems, characterRelationships, visualStyleProfile } = workspace
  const { chapter, text } = episode
  const assetIds = resolveEpisodeAssetIds(workspace, episode)
  const narratorId = narratorIdOf(workspace, episode)
  const formerNamesOf = tellingFormerNames(characters)
  if (narratorId) assetIds.character.add(narratorId)
  return {
    ...projectBasics(project),
    chapterId: chapter.id,
    chapterTitle: chapter.title,
    chapterContentSnapshot: text,
    ...(options && storyboardOptionsToContext(options)),
    scriptSplitUserPrompt: userPrompt,
    scriptSplitStoryboardContinuity: previousEpisode,
    scriptSplitVisualStyle: toldStyle(visualStyleProfile, options),
    scriptSplitCharacterContext: buildStoryboardCharacterContext({
      episodeCharacterIds: [...assetIds.character],
      creative: options?.creative,
      characters,
      relationships: characterRelationships,
    }),
    scriptSplitEpisodeAssets: [
      ...characters
        .filter(({ id }) => assetIds.character.has(id))
        .map((person) => ({
          ...describePerson(person, formerNamesOf(person)),
          ...(person.id === narratorId && { isNarrator: true }),
        })),
      ...withFormerNames(sceneLocations)
        .filter(({ id }) => assetIds.scene.has(id))
        .map(({ name, aliases }) => ({ kind: 'scene' as const, name, formerNames: aliases })),
      ...propItems.filter(({ id }) => assetIds.prop.has(id)).map(({ name }) => ({ kind: 'prop' as const, name })),
    ],
    scriptSplitProjectNames: {
      characters: characters.map(({ name }) => name),
      scenes: sceneLocations.map(({ name }) => name),
    },
    scriptSplitProjectScenes: sceneLocations.map((scene) => ({
      ...describeScene(workspace, scene),
      episodeCandidate: assetIds.scene.has(scene.id),
    })),
  }
}
