import { useAssetKit } from '@renderer/assets/kit'
import { useAssetBatch } from '@renderer/assets/tasks/batch'
import { runImageTask } from '@renderer/assets/tasks/image-task'
import { useFakeClock } from '@renderer/store/testing'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { deferred } from '@shared/async/waits'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { aWorkspace } from '@shared/testing/builders'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h } from 'vue'
import type { AppearanceText } from './appearance-text'
import type { BaseCandidates } from './base-candidates'
import { useCharacterBatch } from './character-batch'

useFakeClock()

test('a portrait that the author orders while the batch writes the look is not paid for twice', async () => {
  const library = libraryOf(0)
  library.workspaces.p1 = aWorkspace({ characters: [{ id: 'c', name: '许知夏' }] })
  const { store, pinia } = await startStore(library)
  store.updateAppSetting('imageProvider', CLOUD_IMAGE_PROVIDER)
  const [look, portrait] = [deferred<string>(), deferred<void>()]
  const drawn = vi.fn(async () => {})
  const setUp = deferred<{ kit: ReturnType<typeof useAssetKit>; start: () => Promise<void> }>()
  const Panel = {
    setup() {
      const kit = useAssetKit(ASSET_KINDS.character)
      const appearance = { generateAppearanceForCharacter: () => look.promise } as unknown as AppearanceText
      const candidates = { generateCharacterImageForCard: drawn } as unknown as BaseCandidates
      const steps = { appearance, candidates }
      const batch = useCharacterBatch(kit, useAssetBatch(kit), () => store.characters, steps)
      setUp.resolve({ kit, start: batch.startBatchGenerateCharacters })
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Panel))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())

  const { kit, start } = await setUp.promise
  const batch = start()
  await vi.advanceTimersByTimeAsync(100)
  const entry = { owner: kit.ownerOf('c'), label: '', description: '', failure: '', isPortrait: true }
  const order = runImageTask(kit, entry, () => portrait.promise)
  look.resolve('齐肩短发')
  await vi.advanceTimersByTimeAsync(100)
  expect(drawn).not.toHaveBeenCalled()
  store.updateCharacter('c', { characterImages: ['a.png'] })
  portrait.resolve()
  await vi.advanceTimersByTimeAsync(100)
  await Promise.all([order, batch])
  expect(drawn).not.toHaveBeenCalled()
})
