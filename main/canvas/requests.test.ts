import { openSeededWorkspace } from '@main/workspace/testing'
import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { CanvasBootstrapRequest } from '@shared/canvas/requests'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { createCanvasRequests } from './requests'
import type { VqCanvasWindowHost } from './window/host'

it('tells the open canvas what becomes of its chapter and of the assets, and nothing else', async () => {
  const { store } = await openSeededWorkspace(
    aPayload({ chapters: [aChapter({ title: '重逢', content: '<p>初稿</p>' })] }),
  )
  const scope = { projectId: 'p1', chapterId: 'c1' }
  let managedAssets: CanvasAssetReference[] = []
  const told: CanvasBootstrapRequest[] = []
  const canvas = {
    open: async () => ({ scope }),
    getSession: () => ({ scope, mode: 'editable' }),
    bootstrap: async (request: CanvasBootstrapRequest) => void told.push(request),
  } as unknown as VqCanvasWindowHost
  const requests = createCanvasRequests(canvas, { workspace: store, assets: { getManagedAssets: () => managedAssets } })
  await requests.open(scope)
  await requests.refresh()
  expect(told).toEqual([])

  await store.writeChapter('p1', 'c1', { content: '<p>二稿</p>' })
  await Promise.all([requests.refresh(), requests.refresh()])
  managedAssets = [{ assetId: 'voice', kind: 'audio', label: '角色声音 · 林舟' }]
  await requests.refresh()
  await requests.refresh()
  expect(told.map(({ scriptSnapshot, managedAssets: assets }) => [scriptSnapshot?.text, assets.length])).toEqual([
    ['<p>二稿</p>', 0],
    ['<p>二稿</p>', 1],
  ])

  const db = await store.ensureWorkspaceDb()
  db.prepare('DELETE FROM chapters').run()
  await requests.refresh()
  await requests.refresh()
  expect(told.slice(2).map(({ chapterTitle }) => chapterTitle)).toEqual(['重逢（已删除）'])
})
