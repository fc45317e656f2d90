import { registerWebPlatformAdapter } from '@renderer/platform/api'
import { notifyWebAssetInvalidation } from '@renderer/platform/web-assets'
import { useAppStore } from '@renderer/store'
import { createFakeWorkspaceHost, libraryOf } from '@renderer/testing/store-fixture'
import { deferred } from '@shared/async/waits'
import type { WebEditionApi } from '@shared/channels/web-edition'
import type { PublicSession } from '@shared/cloud/types'
import { waitFor } from '@tests/waits'
import { createPinia, disposePinia, setActivePinia } from 'pinia'
import { expect, it, onTestFinished, vi } from 'vitest'
import { setSharedCloudSession } from '../cloud-session'

const [PROJECT, CHAPTER] = ['p1', 'p1-c1'] as const
const reference = (cloudMediaId: string) => ({
  cloudProjectId: 'cloud',
  cloudNodeId: 'n',
  cloudMediaId,
  sha256: 'a'.repeat(64),
  revision: 1,
})
const change = { cloudProjectId: 'cloud', mediaId: 'm1', reference: reference('m1') }

async function openInBrowser(changeEpisodeCloudImage: WebEditionApi['changeEpisodeCloudImage']) {
  const row = { projectId: PROJECT, chapterId: CHAPTER, cloudAssetRefs: [], associationRevision: 1, webEnabled: true }
  const getEpisodeCloudImages = vi.fn(async (): Promise<unknown> => row)
  registerWebPlatformAdapter({
    ...createFakeWorkspaceHost(libraryOf(1)).api,
    getEpisodeCloudImages,
    changeEpisodeCloudImage,
    getWorkspaceCloudAssetLibrarySnapshot: async () => ({
      success: true,
      cloudProjectId: 'cloud',
      snapshot: { nodes: [], media: [], refs: [] },
    }),
  })
  setSharedCloudSession({ user: { id: 'u' } } as PublicSession)
  const pinia = setActivePinia(createPinia())
  onTestFinished(() => {
    disposePinia(pinia)
    setSharedCloudSession(null)
    registerWebPlatformAdapter({})
  })
  const store = useAppStore()
  await store.initialize()
  await waitFor(() => expect(store.webEpisodeCloudImages).toEqual(row))
  return { store, getEpisodeCloudImages }
}

it('what an episode refers to is changed one by one, and the page saves it as the backend has it', async () => {
  const answers = [{ cloudAssetRefs: [reference('m1')], associationRevision: 2 }, { associationRevision: -1 }]
  const { store, getEpisodeCloudImages } = await openInBrowser(async () => answers.shift())
  const saving = store.setWebEpisodeCloudImage(PROJECT, CHAPTER, change)
  await expect(store.setWebEpisodeCloudImage(PROJECT, CHAPTER, change)).rejects.toThrow('本集云图正在保存')
  await saving
  expect(store.webEpisodeCloudImages?.associationRevision).toBe(2)
  expect(store.selectedChapter?.assetAssociationOverrides.cloudAssetRefs).toEqual([reference('m1')])

  const other = { ...change, cloudProjectId: 'another' }
  await expect(store.setWebEpisodeCloudImage(PROJECT, CHAPTER, other)).rejects.toThrow('云资产库已切换')
  getEpisodeCloudImages.mockRejectedValue(new Error('离线'))
  await expect(store.setWebEpisodeCloudImage(PROJECT, CHAPTER, change)).rejects.toThrow('未返回本集云图确认回执')
  expect([store.webEpisodeCloudImagesError, store.webEpisodeCloudImagesSaving]).toEqual(['离线', false])
})

it('an answer that comes after the access was lost is dropped', async () => {
  const { promise, resolve } = deferred<unknown>()
  const { store } = await openInBrowser(() => promise)
  const saving = store.setWebEpisodeCloudImage(PROJECT, CHAPTER, change)
  notifyWebAssetInvalidation(PROJECT, () => true, 'access-lost')
  resolve({ cloudAssetRefs: [reference('m1')], associationRevision: 2 })
  await saving
  expect([store.webEpisodeCloudImages, store.currentCloudAssetLibrarySnapshot]).toEqual([null, null])
  expect(store.selectedChapter?.assetAssociationOverrides.cloudAssetRefs).toEqual([])
})
