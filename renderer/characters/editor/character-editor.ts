/*
 * Connects the general asset editor to characters: finding the stored record, turning it into a
 * form, and writing the form back through the store. Loading goes through characterFormOf and
 * saving through buildCharacterFormPayload, so the two must agree on the fields. The record is
 * looked up by project and id, which lets other modules use the same lookup for a character
 * outside the selected project.
 */
import { useAssetEditor } from '@renderer/assets/editor'
import type { AssetKit } from '@renderer/assets/kit'
import { tellLeftName } from '@renderer/workbench/cards/left-name'
import { characterTagLabels } from '@shared/characters/tags'
import type { ImageOwner } from '@shared/images/types'
import { buildCharacterFormPayload, characterFormOf, lacksBasics } from './character-form'

export type CharacterEditor = ReturnType<typeof useCharacterEditor>

/** The stored character, in whichever project it lies. */
export function characterOf({ store }: AssetKit, { projectId, entityId }: ImageOwner) {
  return store.getProjectWorkspace(projectId).characters.find(({ id }) => id === entityId)
}

export function useCharacterEditor(kit: AssetKit) {
  const { store, message } = kit
  const find = (id: string) => characterOf(kit, kit.ownerOf(id))
  return useAssetEditor(kit, {
    find,
    formOf: characterFormOf,
    // The record is created first, then the values it received are copied back into the open form.
    create(form) {
      const id = store.createCharacter(buildCharacterFormPayload(form))
      // The form stays open, and its next save would clear what the store has filled in.
      form.assetCode = find(id)?.assetCode ?? ''
      form.role = find(id)?.role ?? ''
      form.tags = characterTagLabels(find(id)?.tags)
      return id
    },
    // The stored record goes along so that variants keep their images and an unchanged age keeps
    // its evidence.
    update: (id, form) => tellLeftName(message, store.saveCharacterForm(id, buildCharacterFormPayload(form, find(id)))),
    problem: (form) => (lacksBasics(form) ? '请完整填写角色名称和角色简介' : undefined),
    completeDraft: (form) => void (form.description = form.description.trim() || '待补充角色描述'),
  })
}

/** Answers how many characters were found. An open form loses its descriptions too. */
export function clearDescriptions({ store }: AssetKit, editor: CharacterEditor, ids: string[]): number {
  const cleared = store.clearCharacterDescriptions(ids)
  if (ids.includes(editor.id)) {
    // Only these four fields are refilled, so what is typed elsewhere in the form survives.
    const { appearanceDescription, appearanceVariants, identityAnchors, continuityCostume } = characterFormOf(
      editor.record,
    )
    Object.assign(editor.form, { appearanceDescription, appearanceVariants, identityAnchors, continuityCostume })
  }
  return cleared
}
