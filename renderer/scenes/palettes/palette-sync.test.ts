import { useAssetImageList } from '@renderer/assets/images/image-list'
import { useAssetKit } from '@renderer/assets/kit'
import { pass, useFakeClock } from '@renderer/store/testing'
import { setUpInApp } from '@renderer/testing/set-up-in-app'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { aWorkspace } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { useSceneEditor } from '../scene-editor'
import { usePaletteSync } from './palette-sync'

useFakeClock()

const [A = '', B = '', PALETTE = ''] = [...'abp'].map((name) => `assets/projects/p1/scenes/s/${name}.png`)

function usePanel() {
  const kit = useAssetKit(ASSET_KINDS.scene)
  const editor = useSceneEditor(kit, () => undefined)
  const images = useAssetImageList(kit, editor, { retouchPrompt: (wish) => wish })
  return { editor, images, sync: usePaletteSync(kit, editor, images) }
}

test('a picture that failed with the others, and was then redrawn by itself, is not paid for again', async () => {
  const library = libraryOf(0)
  library.workspaces.p1 = aWorkspace({
    sceneLocations: [{ id: 's', name: '客栈', sceneImages: [A, B], colorPaletteImages: [PALETTE] }],
  })
  const outcomes = [new Error('线路繁忙')]
  const { store, pinia } = await startStore(library, {
    async upscaleSceneAssetImage() {
      const failure = outcomes.pop()
      if (failure) return { success: false, error: failure.message }
      const images = store.sceneLocations[0]?.sceneImages ?? []
      return { success: true, result: { dataUrl: 'data:,', stored: { images, addedImages: [] } } }
    },
  })
  store.updateAppSetting('imageProvider', CLOUD_IMAGE_PROVIDER)
  const { editor, images, sync } = setUpInApp(pinia, usePanel)
  editor.open('s')
  await pass(0)
  sync.ask()
  const all = sync.syncAll()
  await pass(1000)
  await all
  sync.ask()
  expect(sync.scope).toBe('上次失败的 1 张图片')
  sync.visible = false
  images.preview.open(A)
  sync.syncPreviewed()
  await pass(1000)
  sync.ask()
  expect(sync.scope).toBe('全部 2 张图片')
})
