import type { AssetEditor } from '@renderer/assets/editor'
import { useAssetKit } from '@renderer/assets/kit'
import { useFakeClock } from '@renderer/store/testing'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { ORDER_STAYS_FREE } from '@shared/ai/line-faults'
import { LINE_DOWN } from '@shared/ai/line-pause'
import { ASSET_KINDS } from '@shared/assets/kinds'
import type { GenerateAssetImageRequest } from '@shared/assets/requests'
import { deferred } from '@shared/async/waits'
import { aWorkspace } from '@shared/testing/builders'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h } from 'vue'
import { usePropGeneration } from './prop-generation'

useFakeClock()

const NAMES = [...'甲乙丙丁戊']

/** Five props without a picture, and a line that is up again after some minutes. */
async function startOutage(minutes: number) {
  const library = libraryOf(0)
  library.workspaces.p1 = aWorkspace({ propItems: NAMES.map((name) => ({ id: name, name })) })
  const upAt = Date.now() + minutes * 60_000
  const orders: string[] = []
  const started = await startStore(library, {
    async generatePropAssetImage({ propId = '' }: GenerateAssetImageRequest) {
      orders.push(propId)
      if (Date.now() < upAt) return { success: false, error: '云端生图请求失败：服务繁忙', code: ORDER_STAYS_FREE }
      return { success: true, images: [`${propId}.png`], addedImages: [`${propId}.png`] }
    },
  })
  const generation = deferred<ReturnType<typeof usePropGeneration>>()
  const Panel = {
    setup() {
      generation.resolve(usePropGeneration(useAssetKit(ASSET_KINDS.prop), {} as AssetEditor))
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Panel))))
  app.use(started.pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  const { store } = started
  const batch = (await generation.promise).startBatchGenerateProps()
  const dock = () => store.runningAiTasks.find(({ isBatch }) => isBatch)
  const pictures = () => store.propItems.flatMap(({ propImages }) => propImages)
  await vi.advanceTimersByTimeAsync(5000)
  expect(dock()?.description).toContain(LINE_DOWN)
  return { store, batch, dock, orders, pictures }
}

test('a batch of pictures outlasts an outage without losing one', async () => {
  const { batch, pictures } = await startOutage(30)
  await vi.advanceTimersByTimeAsync(40 * 60_000)
  await batch
  expect(pictures()).toEqual(NAMES.map((name) => `${name}.png`))
})

test('a stop ends the wait for the line at once, and orders nothing more', async () => {
  const { store, batch, dock, orders } = await startOutage(30)
  const before = orders.length
  store.cancelAiTask(dock()?.key ?? '')
  await vi.advanceTimersByTimeAsync(500)
  await batch
  expect([orders.length, dock()]).toEqual([before, undefined])
})
