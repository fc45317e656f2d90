import type { AssetEditor } from '@renderer/assets/editor'
import { useAssetKit } from '@renderer/assets/kit'
import { useFakeClock } from '@renderer/store/testing'
import { setUpInApp } from '@renderer/testing/set-up-in-app'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { ORDER_STAYS_FREE } from '@shared/ai/line-faults'
import { LINE_DOWN } from '@shared/ai/line-pause'
import { ASSET_KINDS } from '@shared/assets/kinds'
import type { GenerateAssetImageRequest } from '@shared/assets/requests'
import { type Deferred, deferred } from '@shared/async/waits'
import type { AnswerOf, PlatformApi } from '@shared/channels'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { aWorkspace } from '@shared/testing/builders'
import { expect, test, vi } from 'vitest'
import { usePropGeneration } from './prop-generation'

useFakeClock()

const NAMES = [...'甲乙丙丁戊']

/** Props without a picture, and an editor that shows the first of them. */
async function openPanel(names: readonly string[], members: Partial<PlatformApi>) {
  const library = libraryOf(0)
  library.workspaces.p1 = aWorkspace({ propItems: names.map((name) => ({ id: name, name })) })
  const started = await startStore(library, members)
  started.store.updateAppSetting('imageProvider', CLOUD_IMAGE_PROVIDER)
  const panel = setUpInApp(started.pinia, () => {
    const kit = useAssetKit(ASSET_KINDS.prop)
    const [name = ''] = names
    const editor = { name, record: kit.records()[0], save: async () => kit.ownerOf(name) }
    return usePropGeneration(kit, editor as unknown as AssetEditor)
  })
  const { store } = started
  const pictures = () => store.propItems.flatMap(({ propImages }) => propImages)
  return { store, pictures, panel }
}

/** Five props, and a line that is up again after some minutes. */
async function startOutage(minutes: number) {
  const upAt = Date.now() + minutes * 60_000
  const orders: string[] = []
  const { store, pictures, panel } = await openPanel(NAMES, {
    async generatePropAssetImage({ propId = '' }: GenerateAssetImageRequest) {
      orders.push(propId)
      if (Date.now() < upAt) return { success: false, error: '云端生图请求失败：服务繁忙', code: ORDER_STAYS_FREE }
      return { success: true, images: [`${propId}.png`], addedImages: [`${propId}.png`] }
    },
  })
  const batch = panel.startBatchGenerateProps()
  const dock = () => store.runningAiTasks.find(({ isBatch }) => isBatch)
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

test.each([
  ['waits for a picture that is on its way, and pays for no second one', 'missing', true, 1],
  ['orders the picture again that has failed on its way', 'missing', false, 2],
  ['draws another one where all are drawn anew', 'all', true, 2],
])('a batch %s', async (_, mode, comes, expected) => {
  const answers: Deferred<AnswerOf<'generatePropAssetImage'>>[] = []
  const { panel, pictures } = await openPanel(['玉佩'], {
    generatePropAssetImage() {
      const answer = deferred<AnswerOf<'generatePropAssetImage'>>()
      answers.push(answer)
      return answer.promise
    },
  })
  const first = panel.handleGeneratePropImage()
  await vi.advanceTimersByTimeAsync(100)
  panel.batch.mode = mode
  const batch = panel.startBatchGenerateProps()
  await vi.advanceTimersByTimeAsync(100)
  expect(answers).toHaveLength(mode === 'all' ? 2 : 1)
  answers[0]?.resolve(
    comes ? { success: true, images: ['a.png'], addedImages: ['a.png'] } : { success: false, error: '画面未通过审核' },
  )
  await vi.advanceTimersByTimeAsync(100)
  expect(answers).toHaveLength(expected)
  answers[1]?.resolve({ success: true, images: ['a.png', 'b.png'], addedImages: ['b.png'] })
  await vi.advanceTimersByTimeAsync(100)
  await Promise.all([first, batch])
  expect(pictures()).toContain(expected === 1 ? 'a.png' : 'b.png')
})

test('of a renewal in which some failed, the author reads which and why, and can order just these', async () => {
  const refused = ['乙', '丁']
  const orders: string[] = []
  const { store, panel } = await openPanel(NAMES, {
    async generatePropAssetImage({ propId = '' }: GenerateAssetImageRequest) {
      orders.push(propId)
      if (refused.includes(propId)) return { success: false, error: '画面未通过审核' }
      const images = [`${propId}.png`, `${propId}-${orders.length}.png`]
      return { success: true, images, addedImages: images.slice(1) }
    },
  })
  for (const name of NAMES) store.updatePropItem(name, { propImages: [`${name}.png`] })
  async function draw(mode: string) {
    panel.batch.open()
    panel.batch.mode = mode
    const batch = panel.startBatchGenerateProps()
    await vi.advanceTimersByTimeAsync(1000)
    await batch
    return orders.splice(0)
  }
  expect(await draw('all')).toEqual(NAMES)
  expect(document.body.textContent).toContain('2 个道具失败。画面未通过审核\n乙、丁')
  store.backToProjects()
  await vi.advanceTimersByTimeAsync(100)
  expect(document.body.textContent).toMatch(/《p1》.*2 个道具失败/)
  await store.openProject('p1')
  refused.pop()
  expect(await draw('undrawn')).toEqual(['乙', '丁'])
  expect(await draw('undrawn')).toEqual(['乙'])
})
