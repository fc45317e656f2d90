import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { LINE_DOWN } from '@shared/ai/line-pause'
import { characterMediaValidationKey } from '@shared/assets/task-keys'
import type { PlatformApi } from '@shared/channels'
import { normalizePropItems } from '@shared/props/normalize'
import { aPayload } from '@shared/testing/builders'
import { waitFor } from '@tests/waits'
import { expect, it, vi } from 'vitest'
import { pass, useFakeClock } from '../testing'

useFakeClock()

const FILE = 'assets/projects/p1/props/a/1.png'
const CLOUD = 'cloud-asset://p1/m1'

it('follows a task of the host, and never takes in again what was deleted', async () => {
  const queueWorkspaceImageEntityOperation = vi.fn<PlatformApi['queueWorkspaceImageEntityOperation']>(async () => ({
    success: true,
    images: [],
    operationId: 'o',
    resolutionPending: false,
  }))
  const { store, bridge } = await startStore(libraryOf(0), { queueWorkspaceImageEntityOperation })
  const prop = { projectId: 'p1', entityType: 'prop_item' as const, entityId: store.createPropItem() }
  const removedImages = [CLOUD, 'assets/gone.png', 'assets/../workspace.db']
  await store.syncWorkspaceImageEntityOperation({ ...prop, imagePatchOperation: 'remove', removedImages })
  expect(queueWorkspaceImageEntityOperation.mock.lastCall?.[0].removedImages).toEqual([CLOUD, 'assets/gone.png'])

  bridge.emit('onCharacterImageTaskEvent', { ...prop, taskId: 't', status: 'started' })
  expect(store.runningAiTasks).toMatchObject([{ key: `prop-image-generate:${prop.entityId}:t`, label: '道具图生成中' }])
  const addedImages = [FILE, 'assets/gone.png', '/etc/passwd']
  bridge.emit('onCharacterImageTaskEvent', { ...prop, taskId: 't', status: 'success', addedImages })
  expect([store.propItems[0]?.propImages, store.runningAiTasks]).toEqual([[FILE], []])
  expect(store.hasWorkspaceImageUnread('p1', 'prop_item', prop.entityId)).toBe(true)
})

it('colours no scene by the plan of a palette that the author has deleted', async () => {
  const scene = {
    id: 's1',
    name: '渡口',
    colorPaletteImages: ['new.png', 'old.png'],
    colorPalettePrompt: '主色 #112233',
  }
  const { store } = await startStore(aPayload({ sceneLocations: [scene] }))
  const owner = { projectId: 'p1', entityType: 'scene_location' as const, entityId: 's1' }
  const planWithout = (image: string) => {
    store.updateWorkspaceImageLists(owner, (held) => held.filter((one) => one !== image))
    return store.sceneLocations[0]?.colorPalettePrompt
  }
  expect([planWithout('old.png'), planWithout('new.png')]).toEqual(['主色 #112233', ''])
})

it('takes pictures in that come while their book is being opened, and brings none that nobody has opened', async () => {
  const library = libraryOf(0, 0, 0)
  for (const id of ['p2', 'p3'])
    library.workspaces[id]!.propItems = normalizePropItems([{ id: 'bell', name: '铜铃' }], [])
  const { store, bridge } = await startStore(library)
  const opened = store.openProject('p2')
  for (const projectId of ['p2', 'p3']) {
    const prop = { projectId, entityType: 'prop_item' as const, entityId: 'bell' }
    bridge.emit('onCharacterImageTaskEvent', { ...prop, taskId: 't', status: 'success', addedImages: [FILE] })
  }
  await opened
  expect(store.propItems[0]?.propImages).toEqual([FILE])
  expect(Object.keys(store.projectWorkspaces)).toEqual(['p1', 'p2'])
})

it('has images recovered after the load and every five minutes, and shows how far a check is', async () => {
  const { store, host, bridge } = await startStore()
  await store.initialize()
  await pass(10 * 60_000)
  expect(host.api.recoverWorkspaceImageTasks).toHaveBeenCalledTimes(3)

  store.registerManualTask({ key: characterMediaValidationKey('p1'), kind: 'character', label: '校验' })
  const checked = { characterId: 'c', characterName: '林晚', imagePath: FILE, status: 'active' as const, total: 3 }
  bridge.emit('onCharacterAssetValidationProgress', { ...checked, projectId: 'p1', completed: 1 })
  bridge.emit('onCharacterAssetValidationProgress', { ...checked, projectId: 'p2', completed: 2 })
  expect(store.runningAiTasks[0]?.progress).toEqual({ completed: 1, total: 3 })
  const waiting = { ...checked, projectId: 'p1', status: 'waiting' as const, completed: 1 }
  bridge.emit('onCharacterAssetValidationProgress', waiting)
  expect(store.runningAiTasks[0]?.description).toBe(LINE_DOWN)
})

it('sends the pictures of one entity once at a time, and shows what still waits for the team', async () => {
  const prop = { projectId: 'p1', entityType: 'prop_item' as const, entityId: 'bell' }
  const status = {
    ...prop,
    state: 'error' as const,
    issueCode: 'conflict' as const,
    message: '冲突',
    retryable: true,
    attemptCount: 3,
    updatedAt: '',
    requiresAttention: true,
  }
  let waiting = [status, { ...status, entityId: 'lamp' }]
  const publishWorkspaceImageCandidate = vi.fn<PlatformApi['publishWorkspaceImageCandidate']>(async ({ entityId }) => {
    if (entityId === 'lamp') return { success: false, error: '请先切换到该作品所属团队' }
    waiting = waiting.filter((entry) => entry.entityId !== entityId)
    return { success: true }
  })
  const { store, bridge } = await startStore(libraryOf(0, 0), {
    publishWorkspaceImageCandidate,
    listWorkspaceImagePublicationStatuses: async ({ projectId }) => ({
      success: true,
      result: projectId === 'p1' ? waiting : [],
    }),
  })
  const first = store.retryWorkspaceImagePublication(prop)
  expect(await store.retryWorkspaceImagePublication(prop)).toEqual({ success: false, error: '该图片正在发布' })
  await first
  expect(store.workspaceImagePublicationStatuses.map(({ entityId }) => entityId)).toEqual(['lamp'])
  await store.refreshWorkspaceImagePublicationStatuses('p2')
  expect(await store.retryAllWorkspaceImagePublications('p1')).toEqual({
    attempted: 1,
    succeeded: 0,
    failed: 1,
    errors: ['请先切换到该作品所属团队'],
  })
  waiting = []
  bridge.emit('onWorkspaceCloudSyncStatus', { projectId: 'p1', phase: 'finished' })
  await waitFor(() => expect(store.workspaceImagePublicationStatuses).toEqual([]))
})
