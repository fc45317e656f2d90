import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { deferred } from '@shared/async/waits'
import type { AnswerOf } from '@shared/channels'
import { NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test } from 'vitest'
import { createApp, h } from 'vue'
import { sceneNameOf, useBlockingMap } from './use-blocking-map'

test.each([
  ['## 视频编号 05\n  - **场景**：渡口仓库 \n人物：林晚', '渡口仓库'],
  ['**场景：** 渡口\n场景：码头', '渡口'],
  ['## 视频编号 05\n画面里的场景：不算', '视频05'],
])('the scene of %j is %s', (text, name) => {
  expect(sceneNameOf(text, 5)).toBe(name)
})

test('a map is kept with the episode for which it was drawn, whatever was opened meanwhile', async () => {
  const drawn = deferred<AnswerOf<'renderBlockingMapImage'>>()
  const { store, pinia } = await startStore(libraryOf(1, 1), {
    renderBlockingMapImage: () => drawn.promise,
    saveAssetImage: async ({ projectId }) => ({ success: true, relativePath: `assets/projects/${projectId}/map.png` }),
  })
  const map = deferred<ReturnType<typeof useBlockingMap>>()
  const Segment = {
    setup() {
      map.resolve(useBlockingMap())
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(Segment)))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  const drawing = (await map.promise).handleRenderBlockingMap(1, '场景：渡口')
  await store.openProject('p2')
  drawn.resolve({ success: true, dataUrl: '', fileName: '站位图-渡口.png', metadata: { kind: 'generic' } })
  await drawing
  const kept = (id: string) => store.projectWorkspaces[id]?.chapters[0]?.assetAssociationOverrides.temporaryImages
  expect(kept('p1')).toMatchObject([{ name: '站位图-渡口.png', path: 'assets/projects/p1/map.png' }])
  expect(kept('p2')).toEqual([])
})
