import { nameLeftInText } from '@shared/assets/left-name'
import { rememberingRemovals } from '@shared/assets/removed-labels'
import { ALIAS_TAG_PREFIX } from '@shared/characters/aliases'
import { clearCharacterVisualDescriptions } from '@shared/characters/appearance'
import { type CharacterFields, newCharacter, updatedCharacter, withoutCharacters } from '@shared/characters/editing'
import { characterCanvasStyleForPrompt } from '@shared/characters/image-prompt'
import type { CharacterRecord } from '@shared/characters/types'
import { rememberingDeletions } from '@shared/extraction/deletions'
import { trimmedList } from '@shared/values'
import type { CanvasImageStyle } from '@shared/visual-style/canvas-styles'
import { replaceStyle } from '@shared/visual-style/profile-changes'
import type { VisualStyleProfile } from '@shared/visual-style/types'
import type { CloudEntityType, ProjectWorkspace } from '@shared/workspace/types'
import { shallowRef } from 'vue'
import { type AssetWriteOptions, writeAssets } from '../assets/writing'
import type { StoreCore } from '../core'
import { updateById } from '../core/lists'
import type { ImageUnread } from '../images/unread'

const withFields = (id: string, fields: CharacterFields) => (held: ProjectWorkspace) => ({
  ...held,
  characters: updateById(held.characters, id, (character) => updatedCharacter(character, fields)),
})

export function createCharacters(core: StoreCore, unread: ImageUnread) {
  const { workspaces, persistence, changeProject } = core
  const { selectedProjectId } = core.state
  const charactersOf = (projectId: string) => workspaces.getProjectWorkspace(projectId).characters
  /** The styles of character pictures in projects without a visual style profile. The first profile takes them over. */
  const unfiledStyles = shallowRef<ReadonlyMap<string, CanvasImageStyle>>(new Map())

  /** An id that is taken is answered as it is, and nothing changes. */
  function createCharacter(fields: CharacterFields = {}, projectId = selectedProjectId.value): string {
    const others = charactersOf(projectId)
    const character = newCharacter(fields, others)
    if (!others.some(({ id }) => id === character.id))
      changeProject(projectId, (held) => ({ ...held, characters: [character, ...held.characters] }))
    return character.id
  }

  /** Without `persist` the change stays in memory: the caller saves it, or has the host do so. */
  function updateCharacter(id: string, fields: CharacterFields, options?: AssetWriteOptions): void {
    writeAssets(core, selectedProjectId.value, withFields(id, fields), options)
  }

  /**
   * All that the author has in a form: where it has no tag, the last one was taken away. Answers the name that stays as
   * an alias, since the text goes on using it.
   */
  function saveCharacterForm(id: string, fields: CharacterFields & Pick<CharacterRecord, 'name' | 'tags'>): string {
    const book = workspaces.getProjectWorkspace(selectedProjectId.value)
    const held = book.characters.find((character) => character.id === id)
    const leftName =
      held && nameLeftInText({ ...held, evidence: held.sourceEvidence }, fields.name, book.characters, book)
    const tags = leftName ? [...fields.tags, { label: ALIAS_TAG_PREFIX + leftName }] : fields.tags
    updateCharacter(id, { ...fields, tags })
    const { savedPlanText, isPlotChange } = core.state
    savedPlanText.value = { id, before: held?.description ?? '', isPlot: isPlotChange.value }
    if (tags.length === 0)
      changeProject(selectedProjectId.value, (workspace) => ({
        ...workspace,
        characters: updateById(workspace.characters, id, (character) =>
          rememberingRemovals(character, { ...character, tags: [] }),
        ),
      }))
    return leftName ?? ''
  }

  function updateCharacterInProject(projectId: string, id: string, fields: CharacterFields): void {
    changeProject(projectId, withFields(id, fields))
  }

  function getCharacterImagesInProject(projectId: string, characterId: string): string[] {
    return charactersOf(projectId).find(({ id }) => id === characterId)?.characterImages ?? []
  }

  function clearCharacterDescriptions(ids: readonly string[], projectId = selectedProjectId.value): number {
    const { characters, clearedCount } = clearCharacterVisualDescriptions(charactersOf(projectId), ids)
    if (clearedCount > 0) changeProject(projectId, (held) => ({ ...held, characters }))
    return clearedCount
  }

  function deleteCharacters(ids: readonly string[], projectId = selectedProjectId.value): number {
    const held = workspaces.getProjectWorkspace(projectId)
    const asked = new Set(trimmedList(ids))
    const found = new Set(held.characters.map(({ id }) => id).filter((id) => asked.has(id)))
    if (found.size === 0) return 0
    const next = withoutCharacters(held, found)

    function queueDeletes(
      type: CloudEntityType,
      list: 'characters' | 'characterRelationships' | 'organizationMemberships',
    ) {
      const kept = new Set(next[list].map(({ id }) => id))
      for (const { id } of held[list]) if (!kept.has(id)) persistence.queueExplicitCloudDelete(projectId, type, id)
    }
    queueDeletes('character', 'characters')
    queueDeletes('character_relationship', 'characterRelationships')
    queueDeletes('organization_membership', 'organizationMemberships')
    for (const id of found) unread.clearWorkspaceImageUnread(projectId, 'character', id)
    changeProject(projectId, () => rememberingDeletions(held, next))
    return found.size
  }

  function updateVisualStyleProfile(profile: VisualStyleProfile | null, projectId = selectedProjectId.value): void {
    if (!profile && projectId) persistence.queueExplicitCloudDelete(projectId, 'visual_style_profile', projectId)
    const unfiled = unfiledStyles.value.get(projectId)
    const next = profile && unfiled ? { characterCanvasStyle: { ...unfiled }, ...profile } : profile
    changeProject(projectId, (held) => ({ ...held, visualStyleProfile: replaceStyle(held.visualStyleProfile, next) }))
    if (profile) keepUnfiled(projectId)
  }

  function keepUnfiled(projectId: string, style?: CanvasImageStyle): void {
    const others = [...unfiledStyles.value].filter(([id]) => id !== projectId)
    unfiledStyles.value = new Map(style ? [...others, [projectId, style]] : others)
  }

  function chooseCharacterCanvasStyle(style: CanvasImageStyle, projectId = selectedProjectId.value): void {
    const profile = workspaces.getProjectWorkspace(projectId).visualStyleProfile
    if (profile) updateVisualStyleProfile({ ...profile, characterCanvasStyle: { ...style } }, projectId)
    else keepUnfiled(projectId, style)
  }

  function characterCanvasStyleOf(projectId = selectedProjectId.value): CanvasImageStyle | undefined {
    const { visualStyleProfile: profile, characterUnifiedPrefix } = workspaces.getProjectWorkspace(projectId)
    const unfiled = profile ? undefined : unfiledStyles.value.get(projectId)
    return characterCanvasStyleForPrompt(profile, unfiled, characterUnifiedPrefix)
  }

  return {
    createCharacter,
    updateCharacter,
    saveCharacterForm,
    updateCharacterInProject,
    getCharacterImagesInProject,
    clearCharacterDescriptions,
    deleteCharacters,
    deleteCharacter: (id: string, projectId?: string) => deleteCharacters([id], projectId),
    updateVisualStyleProfile,
    chooseCharacterCanvasStyle,
    characterCanvasStyleOf,
  }
}
