import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { openSeededWorkspace } from '@main/workspace/testing'
import { isAllowedCloudAssetLocalPath } from '@shared/cloud-sync/asset-paths'
import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { aCharacter, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { buildWorkspaceCloudEntities } from '../entities/build'
import {
  collectWorkspaceCloudAssetIntegrityIssues,
  dataFileExists,
  filterAutomaticWorkspacePatchesByAssetIntegrity,
  formatWorkspaceCloudAssetIntegrityError,
  listWorkspaceAssetCandidates,
} from './candidates'
import { workspaceAssetMimeForBytes } from './mime'
import { dataFilePathFromRelative } from './paths'
import { upsertCloudAssetRecord } from './records'

it('lets only the files of projects and works travel', () => {
  const allowance = (path: string) =>
    [undefined, 'cover', 'reference-original'].map((kind) => isAllowedCloudAssetLocalPath(path, kind))
  expect(allowance('assets/projects/p1/a.png')).toEqual([true, true, false])
  expect(allowance('assets\\projects\\p1\\a.png')).toEqual([true, true, false])
  expect(allowance('reference-novels/work-1.txt')).toEqual([true, false, true])
  const refused = ['/assets/a', 'C:/assets/a', '~/assets/a', 'assets//a', 'assets/./a', 'assets/../a', 'assets/a/', '']
  for (const path of [...refused, 'reference-novels/../a.txt', 'reference-novels/a/b.txt', 'workspace.db']) {
    expect(() => dataFilePathFromRelative('/data', path), path).toThrow('云端资源路径无效')
  }
})

it('takes bytes for what they are, and refuses those of another family', () => {
  const png = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')
  const webp = Buffer.from('RIFF0000WEBP', 'latin1')
  expect(workspaceAssetMimeForBytes(png, 'a.jpg', 'image/jpeg')).toBe('image/png')
  expect(workspaceAssetMimeForBytes(webp, 'a.bin', 'application/octet-stream')).toBe('image/webp')
  expect(workspaceAssetMimeForBytes(Buffer.from('雾'), 'reference-novels/a.txt', 'text/plain; charset=UTF-8')).toBe(
    'text/plain',
  )
  expect(() => workspaceAssetMimeForBytes(png, 'a.mp3', 'audio/mpeg')).toThrow('MIME 类型不一致')
  expect(() => workspaceAssetMimeForBytes(Buffer.from('?'), 'a.mp3', 'audio/wav')).toThrow('MIME 类型不一致')
})

it('holds back the records whose files the cloud lacks, and knows a file by its path alone', async () => {
  const path = (name: string) => `assets/projects/p1/characters/${name}.png`
  const characters = [
    aCharacter({ id: 'a', avatar: path('face'), characterImages: [path('face'), path('lost')] }),
    aCharacter({ id: 'b', characterImages: [path('face')] }),
    aCharacter({ id: 'c', avatar: path('new') }),
  ]
  const projects = [aProject({ selectedReferenceWorkIds: ['noted'] })]
  const { store, dataDirectory } = await openSeededWorkspace(aPayload({ characters }, { projects }))
  const db = await store.ensureWorkspaceDb()
  const file = join(dataDirectory, path('new'))
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, '图')
  const content = { sha256: 'a'.repeat(64), size: 3, mime: 'image/png', assetId: 'cloud-face', objectKey: 'k' }
  const record = { id: 'asset-face', projectId: 'p1', kind: 'character-image', localPath: path('face'), entityId: 'b' }
  upsertCloudAssetRecord(db, { ...record, ...content, updatedAt: '2025-01-01T00:00:00.000Z' })

  expect(listWorkspaceAssetCandidates(db, 'p1').map(({ kind, entityId }) => `${kind} ${entityId}`)).toEqual([
    'reference-original noted',
    'character-avatar a',
    'character-image a',
    'character-image a',
    'character-image b',
    'character-avatar c',
  ])
  const options = { localFileExists: dataFileExists(dataDirectory) }
  const issues = collectWorkspaceCloudAssetIntegrityIssues(db, 'p1', options)
  expect(issues.map(({ entityType, entityId, reason }) => [entityType, entityId, reason])).toEqual([
    ['', 'noted', 'source-missing'],
    ['character', 'a', 'source-missing'],
    ['character', 'c', 'cloud-record-missing'],
  ])
  expect(formatWorkspaceCloudAssetIntegrityError(issues.slice(1))).toBe(
    '团队素材尚未完整进入 COS（1 个原始文件不在本机且没有完整云资产，1 个素材需要用户从仍保存原文件的设备重新上传）：lost.png、new.png。相关素材引用已停止发布，其他资料可继续同步。',
  )
  const changes = ['a', 'b', 'c'].map((entityId) => ({ op: 'upsert', entityType: 'character', entityId }))
  const kept = filterAutomaticWorkspacePatchesByAssetIntegrity(changes as WorkspaceEntityChange[], issues)
  expect(kept.map(({ entityId }) => entityId)).toEqual(['b'])

  const files = buildWorkspaceCloudEntities(db, 'p1', { types: ['asset'] })
  expect(files).toMatchObject([{ entityId: 'asset-face', payload: { entityId: 'b', kind: 'character-image' } }])
})

it('knows the older contents of every path, also where the cloud keeps equal files as one', async () => {
  const { store } = await openSeededWorkspace(aPayload())
  const db = await store.ensureWorkspaceDb()
  const record = (name: string, sha256: string) =>
    upsertCloudAssetRecord(db, {
      ...{ id: name, projectId: 'p1', kind: 'scene-image', localPath: `assets/projects/p1/${name}`, entityId: 's' },
      ...{ assetId: sha256, objectKey: sha256, sha256, size: 1, mime: 'image/png', updatedAt: '' },
    })
  for (const [name, content] of ['a1', 'b1', 'a2', 'a1', 'b2']) record(name!, content!)
  const versions = db.prepare<[], string>('SELECT asset_entity_id || sha256 FROM cloud_sync_asset_versions ORDER BY 1')
  expect(versions.pluck().all()).toEqual(['a1', 'a2', 'b1', 'b2'])
})
