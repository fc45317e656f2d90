import { useAssetImageList } from '@renderer/assets/images/image-list'
import { useAssetKit } from '@renderer/assets/kit'
import { pass, useFakeClock } from '@renderer/store/testing'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { deferred } from '@shared/async/waits'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { aWorkspace } from '@shared/testing/builders'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test } from 'vitest'
import { createApp, h } from 'vue'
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
  const panel = deferred<ReturnType<typeof usePanel>>()
  const Panel = {
    setup() {
      panel.resolve(usePanel())
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Panel))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  const { editor, images, sync } = await panel.promise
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
