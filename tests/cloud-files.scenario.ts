import { existsSync, readFileSync } from 'node:fs'
import { WORKSPACE_SYNC_PATH } from '@main/cloud/transport/routing'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { aCharacter, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { storedFile, writePicture } from './harness/assets'
import { openTeam, shareWork } from './harness/team'
import { card, openPanel } from './harness/workbench'

const [FACE, BACK] = ['face', 'back'].map((name) => `assets/projects/p1/characters/hero/${name}.png`) as [
  string,
  string,
]

it('a picture is fetched when it is shown, and bad answers of the cloud change nothing here', async () => {
  const { cloud, addStudio } = await openTeam()
  const a = await addStudio({
    workspace: aPayload({ characters: [aCharacter({ id: 'hero', avatar: FACE, characterImages: [FACE, BACK] })] }),
    prepare: (folder) => Promise.all([FACE, BACK].map((image) => writePicture(storedFile(folder, image), 'teal'))),
  })
  const own = aWorkspace({ characters: [aCharacter({ id: 'mine', name: '沈舟' })] })
  const b = await addStudio({
    workspace: aPayload({}, { projects: [aProject({ id: 'p2', title: '独写' })], workspaces: { p2: own } }),
  })
  const cloudProjectId = await shareWork(a, [b])
  const filesAt = (image: string) => existsSync(storedFile(b.userDataDir, image))
  const sync = (projectId = 'p1') => b.call('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId })
  await expect.poll(() => sync().then(() => b.query('SELECT 1 FROM cloud_sync_assets').length)).toBe(2)
  expect([FACE, BACK].map(filesAt)).toEqual([false, false])

  cloud.fault({ path: '/media/', status: 200, body: 'a page of a proxy' })
  expect(await b.call('readAssetImage', { path: BACK, variant: 'full' })).toEqual({
    success: false,
    errorCode: 'cloud-asset-unavailable',
    error: '云端资源校验失败，内容 hash 不一致',
  })
  expect(filesAt(BACK)).toBe(false)

  await openPanel(b, '雾港来信', '角色图鉴')
  const portrait = card(b.page, '林晚').locator('img').first()
  await expect.poll(() => portrait.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0)
  expect(readFileSync(storedFile(b.userDataDir, FACE))).toEqual(readFileSync(storedFile(a.userDataDir, FACE)))

  const change = (entityType: string, entityId: string, payload: object | null) => ({
    projectId: 'p1',
    entityType,
    entityId,
    payload,
    payloadHash: entityId,
    deleted: !payload,
    updatedAt: '2030-01-01T00:00:00.000Z',
  })
  const astray = { kind: 'cover', localPath: 'assets/../x', assetId: 'media-x', objectKey: 'x', sha256: 'x', size: 1 }
  const entities: WorkspaceCloudEntity[] = [change('asset', 'astray', astray), change('character', 'mine', null)]
  const [{ cloud_revision: nextRevision } = { cloud_revision: 0 }] = b.query<{ cloud_revision: number }>(
    "SELECT cloud_revision FROM cloud_sync_projects WHERE local_project_id = 'p1'",
  )
  const project = { cloudProjectId, localProjectId: 'p1', ownerType: 'team', revision: nextRevision }
  cloud.fault({
    path: `${WORKSPACE_SYNC_PATH}projects/${cloudProjectId}/changes`,
    status: 200,
    body: {
      projects: [project],
      entities,
      imageDeletions: [],
      cursor: '',
      nextCursor: '',
      nextRevision,
      hasMore: false,
    },
  })
  expect(await sync()).toMatchObject({ success: true, result: { errors: [] } })
  expect(b.query("SELECT name FROM characters WHERE id = 'mine'")).toEqual([{ name: '沈舟' }])
  expect(b.query("SELECT 1 FROM cloud_sync_assets WHERE asset_id = 'media-x'")).toEqual([])
  expect(filesAt('x')).toBe(false)
  expect([...a.pageErrors, ...b.pageErrors]).toEqual([])
})
