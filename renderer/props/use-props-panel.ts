import { useAssetEditor } from '@renderer/assets/editor'
import { useAssetImageList } from '@renderer/assets/images/image-list'
import { useAssetKit } from '@renderer/assets/kit'
import { useAssetLibrary } from '@renderer/assets/library/library'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { buildAssetRetouchPrompt } from '@shared/assets/retouch-prompt'
import { propFormOf, propSearchTexts } from './prop-form'
import { usePropGeneration } from './prop-generation'

export type PropsPanel = ReturnType<typeof usePropsPanel>

export function usePropsPanel() {
  const kit = useAssetKit(ASSET_KINDS.prop)
  const { store } = kit
  const library = useAssetLibrary(kit, {
    records: () => store.propItems,
    searchTexts: propSearchTexts,
    remove: (ids) => ids.map((id) => store.deletePropItem(id)),
  })
  const editor = useAssetEditor(kit, {
    find: (id) => store.propItems.find((prop) => prop.id === id),
    formOf: propFormOf,
    create: (form) => store.createPropItem(form),
    update: (id, form) => store.updatePropItem(id, form),
  })
  const images = useAssetImageList(kit, editor, { retouchPrompt: (wish) => buildAssetRetouchPrompt('prop', wish) })
  return { library, editor, images, ...usePropGeneration(kit, editor) }
}
