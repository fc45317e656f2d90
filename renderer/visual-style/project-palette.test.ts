import { useFakeClock } from '@renderer/store/testing'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { PlatformApi } from '@shared/channels'
import { createCustomVisualStyleProfile } from '@shared/visual-style/custom-profile'
import { withPalettePicture } from '@shared/visual-style/profile-changes'
import { NMessageProvider } from 'naive-ui'
import { expect, it, onTestFinished } from 'vitest'
import { createApp, h } from 'vue'
import { useProjectPalette } from './project-palette'

useFakeClock()

it('a palette that comes while its page still has a new style to save is there, with the newer plan', async () => {
  const style = createCustomVisualStyleProfile()
  const generateImage = async () => {
    store.updateVisualStyleProfile(withPalettePicture(style, '新的方案', ''))
    return { success: true, result: { savedPath: 'palette.png' } }
  }
  const { store, pinia } = await startStore(libraryOf(0), {
    generateImage: generateImage as unknown as PlatformApi['generateImage'],
  })
  store.updateVisualStyleProfile(withPalettePicture(style, '旧的方案', ''))
  let work: Promise<void> | undefined
  const Panel = {
    setup() {
      work = useProjectPalette().generateProjectPalette()
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(Panel)))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  await work
  const projectPalette = { prompt: '新的方案', imagePath: 'palette.png', enabled: false }
  expect(store.visualStyleProfile).toMatchObject({ projectPalette })
})
