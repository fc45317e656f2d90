import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { deferred } from '@shared/async/waits'
import type { PlatformApi } from '@shared/channels'
import { BUILT_IN_VISUAL_STYLE_PRESETS, createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { CUSTOM_VISUAL_STYLE_PRESET_ID } from '@shared/visual-style/types'
import { NMessageProvider } from 'naive-ui'
import { expect, it, onTestFinished } from 'vitest'
import { createApp, h } from 'vue'
import { useProjectPalette } from './project-palette'

it('a plan that was made anew while its picture was drawn stays', async () => {
  const drawn = deferred<void>()
  const generateImage = async () => {
    await drawn.promise
    return { success: true, result: { dataUrl: 'data:image/png;base64,' } }
  }
  const { store, pinia } = await startStore(libraryOf(0), {
    generateImage: generateImage as unknown as PlatformApi['generateImage'],
    saveAssetImage: async () => ({ success: true, relativePath: 'new.png' }),
  })
  const plan = { imagePath: '', enabled: false, sourceReferenceCount: 0, updatedAt: '' }
  store.updateVisualStyleProfile({
    ...createBuiltInVisualStyleProfile(BUILT_IN_VISUAL_STYLE_PRESETS[0]!.id),
    presetId: CUSTOM_VISUAL_STYLE_PRESET_ID,
    projectPalette: { ...plan, prompt: '青灰' },
  })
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
  store.updateVisualStyleProfileInProject('p1', (profile) => ({
    ...profile,
    projectPalette: { ...plan, prompt: '赭红' },
  }))
  drawn.resolve()
  await work
  expect(store.visualStyleProfile?.projectPalette).toMatchObject({ prompt: '赭红', imagePath: 'new.png' })
})
