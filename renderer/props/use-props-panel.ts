/*
 * Puts together what the props page works with: the library list, the editor, the image list and
 * picture generation, all over one shared kit. The editor is built before the images and the
 * generation, since both are given it.
 */
import { useAssetEditor } from '@renderer/assets/editor'
import { useAssetImageList } from '@renderer/assets/images/image-list'
import { useAssetKit } from '@renderer/assets/kit'
import { useAssetLibrary } from '@renderer/assets/library/library'
import { tellLeftName } from '@renderer/workbench/cards/left-name'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { nameLeftInText } from '@shared/assets/left-name'
import { buildAssetRetouchPrompt } from '@shared/assets/retouch-prompt'
import { isSpecificPropName } from '@shared/props/labels'
import { type PropForm, propFormOf, propSearchTexts } from './prop-form'
import { usePropGeneration } from './prop-generation'

export type PropsPanel = ReturnType<typeof usePropsPanel>

export function usePropsPanel() {
  const kit = useAssetKit(ASSET_KINDS.prop)
  const { store, message } = kit
  const library = useAssetLibrary(kit, {
    records: () => store.propItems,
    searchTexts: propSearchTexts,
    remove: (ids) => ids.map((id) => store.deletePropItem(id)),
  })

  function savePropForm(id: string, form: PropForm): void {
    // Looked up before the update, because the name it still holds is the one that may be kept as
    // an alias.
    const held = store.propItems.find((prop) => prop.id === id)
    // “钥匙” would stand for any other key, too.
    const leftName =
      held && isSpecificPropName(held.name, held.type) ? nameLeftInText(held, form.name, store.propItems, store) : ''
    // A left name is added to the aliases from the form, so aliases edited in the same save are
    // kept. An empty one means the form is stored as it is.
    store.updatePropItem(id, leftName ? { ...form, aliases: [...form.aliases, leftName] } : form)
    tellLeftName(message, leftName)
  }

  const editor = useAssetEditor(kit, {
    find: (id) => store.propItems.find((prop) => prop.id === id),
    formOf: propFormOf,
    create: (form) => store.createPropItem(form),
    update: savePropForm,
  })
  const images = useAssetImageList(kit, editor, { retouchPrompt: (wish) => buildAssetRetouchPrompt('prop', wish) })
  return { library, editor, images, ...usePropGeneration(kit, editor) }
}
