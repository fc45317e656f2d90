import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Fault } from '@local-cloud/faults'
import { applyImageListChange } from '@main/assets/rows'
import { createFileDigests } from '@main/support/file-digests'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import { aCharacter, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { recordWorkspaceImageEntitySyncSnapshot } from '../state/snapshots'
import { retrySync, startSharedCloud } from '../testing'
import { createAssetDownloads } from './download'
import { createAssetUploads } from './upload'

const PNG = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')
const picture = (text: string) => Buffer.concat([PNG, Buffer.from(text)])
const path = (name: string) => `assets/projects/p1/characters/hero/${name}.png`
const sha256 = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

type Machine = Awaited<ReturnType<Awaited<ReturnType<typeof startSharedCloud>>['addMachine']>>

const fileOf = ({ dataDirectory }: Machine, localPath: string) => join(dataDirectory, localPath)
const read = (machine: Machine, localPath: string) => readFileSync(fileOf(machine, localPath))

function write(machine: Machine, localPath: string, bytes: Buffer): void {
  mkdirSync(dirname(fileOf(machine, localPath)), { recursive: true })
  writeFileSync(fileOf(machine, localPath), bytes)
}

/** Two machines with one project. The first has imported it with its files; the second has read none of them yet. */
async function openOnTwo(ownerType: CloudOwnerType, fault?: Fault) {
  const { cloud, addMachine } = await startSharedCloud()
  const cut = fault && cloud.fault(fault)
  const hero = aCharacter({ id: 'hero', avatar: path('face'), characterImages: [path('face'), path('back')] })
  const projects = [aProject({ selectedReferenceWorkIds: ['book'] })]
  const referenceWorks = [{ id: 'book', title: '雨夜' }]
  const a = await addMachine('甲', aPayload({ characters: [hero] }, { projects, referenceWorks }))
  write(a, path('face'), picture('正面'))
  write(a, path('back'), picture('背面'))
  await a.store.referenceTexts.write('book', '第一章 夜雨')
  const imported = await a.channels.invoke('importLocalCloudProject', {
    projectId: 'p1',
    userConfirmed: true,
    ownerType,
  })
  cut?.release()
  const b = await addMachine(ownerType === 'team' ? '乙' : '甲')
  const previews = await b.channels.invoke('getWorkspaceCloudProjectPreviews', { ownerType })
  const { cloudProjectId } = (previews.success && previews.result.projects[0]) || { cloudProjectId: '' }
  if (!fault) await a.flush('p1')
  await b.channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType })
  return { cloud, a, b, imported }
}

it.each<CloudOwnerType>(['personal', 'team'])(
  'the files of a %s project arrive when they are first read',
  async (type) => {
    const { cloud, a, b, imported } = await openOnTwo(type)
    expect(imported).toMatchObject({ success: true })
    const uploads = () =>
      cloud.requests.filter(({ method, path }) => method === 'PUT' && path.startsWith('/media/')).length
    expect(uploads()).toBe(3)

    expect(() => read(b, path('face'))).toThrow('ENOENT')
    const [first, second] = await Promise.all([path('face'), path('face')].map(b.store.assets.readAssetAsDataUrl))
    expect(first).toBe(`data:image/png;base64,${picture('正面').toString('base64')}`)
    expect(second).toBe(first)
    expect(await b.store.referenceTexts.read('book')).toBe('第一章 夜雨')
    // What was never opened there is not sent back either.
    for (const machine of [a, b, a, b]) await machine.flush('p1')
    expect(uploads()).toBe(3)
  },
)

/** An edit of the hero, as any save makes it. */
const touch = ({ db }: Machine, description: string) =>
  db.prepare("UPDATE characters SET description = ? WHERE id = 'hero'").run(description)

const dataUrl = (text: string) => `data:image/png;base64,${picture(text).toString('base64')}`

it('a card that outlives its deletion goes on without a picture that was deleted and never opened here', async () => {
  const { a, b } = await openOnTwo('team')
  await b.channels.invoke('pauseWorkspaceCloudSync', { projectId: 'p1' })
  touch(b, '雾港邮局的信使')
  const removed = [path('back')]
  const change = { projectId: 'p1', entityType: 'character', entityId: 'hero', operation: 'remove' } as const
  applyImageListChange(a.db, { ...change, images: [], removedImages: removed })
  recordWorkspaceImageEntitySyncSnapshot(a.db, 'p1', { ...change, explicitRemovedLocalPaths: removed })
  a.db.exec("DELETE FROM characters WHERE id = 'hero'")
  await a.flush('p1')
  await b.channels.invoke('resumeWorkspaceCloudSync', { projectId: 'p1' })
  for (const machine of [b, a]) {
    expect(await retrySync(machine)).toMatchObject({ errors: [], warnings: [] })
    const [hero] = (await machine.load()).workspaces.p1!.characters
    expect(hero).toMatchObject({ description: '雾港邮局的信使', characterImages: [path('face')] })
  }
})

it('an older copy gives way to a newer picture, and one that was not sent yet does not', async () => {
  const { a, b } = await openOnTwo('team')
  expect(await b.store.assets.readAssetAsDataUrl(path('face'))).toBe(dataUrl('正面'))
  write(a, path('face'), picture('新正面'))
  write(b, path('back'), picture('自己画的'))
  touch(a, '换了脸')
  await a.flush('p1')
  await b.flush('p1')
  // It is not sent back over the newer one with an edit of the card.
  touch(b, '左手有旧伤')
  await b.flush('p1')
  await a.flush('p1')
  for (const machine of [a, b]) {
    expect(await machine.store.assets.readAssetAsDataUrl(path('face'))).toBe(dataUrl('新正面'))
    expect(await machine.store.assets.readAssetAsDataUrl(path('back'))).toBe(dataUrl('自己画的'))
  }
})

it('wrong bytes and lost files write nothing, and a lost one is not asked for again and again', async () => {
  const { cloud, b } = await openOnTwo('team')
  const read = () => b.store.assets.readAssetAsDataUrl(path('face'))
  cloud.fault({ path: '/media/', status: 200, body: picture('别的') })
  await expect(read()).rejects.toThrow('云端资源校验失败，内容 hash 不一致')
  await cloud.loseFile(sha256(picture('正面')))
  await expect(read()).rejects.toThrow('云端资源对象不存在')
  const requests = cloud.requests.length
  await expect(read()).rejects.toThrow('已暂停重复下载')
  expect(cloud.requests.length).toBe(requests)
  expect(existsSync(fileOf(b, path('face')))).toBe(false)
})

it('whoever reads all files of a project hears which of them could not be had', async () => {
  const { cloud, b } = await openOnTwo('team')
  const fault = cloud.fault({ path: '/api/desktop/workspace-sync/assets', status: 503, times: Infinity })
  const missing = await b.store.steps.beforeProjectFilesRead('p1')
  expect(missing.toSorted()).toEqual(['林晚：back.png', '林晚：face.png', '雨夜：book.txt'])
  fault.release()
  expect(await b.store.steps.beforeProjectFilesRead('p1')).toEqual([])
})

it('a file that the cloud has lost is sent to it again for whoever needs its address', async () => {
  const { cloud, a } = await openOnTwo('team')
  const digestOf = createFileDigests()
  const { readWorkspaceCloudAssetSignedUrlWithRecoveryByLocalPath: read } = createAssetDownloads(
    { ...a, workspace: a.store },
    createAssetUploads({ ...a, workspace: a.store }, digestOf),
    digestOf,
  )
  await cloud.loseFile(sha256(picture('正面')))
  const file = await a.cloud.duskmereFetchSignedUrl((await read(path('face')))!.url, {})
  expect(Buffer.from(await file.arrayBuffer())).toEqual(picture('正面'))

  rmSync(fileOf(a, path('face')))
  await cloud.loseFile(sha256(picture('正面')))
  await expect(read(path('face'))).rejects.toThrow('云端资源不存在')
  await expect(read(path('face'))).rejects.toThrow('云端资源缺失且本机恢复失败')

  write(a, path('face'), picture('正面'))
  await a.store.assets.readAssetAsDataUrl(path('face'))
  expect(await read(path('face'))).toMatchObject({ sha256: sha256(picture('正面')) })
})

it('what a first upload could not send goes by itself', async () => {
  const { b, imported } = await openOnTwo('team', { path: '/media/', close: 'at-once', times: Infinity })
  expect(imported).toMatchObject({ success: false })
  await expect
    .poll(() => b.store.assets.readAssetAsDataUrl(path('face')).catch(() => ''), { interval: 200 })
    .toBe(dataUrl('正面'))
})

it('a picture that a teammate deleted leaves every list, also one that still names it', async () => {
  const { a, b } = await openOnTwo('team')
  const imagesOf = ({ db }: Machine) =>
    db.prepare<[], string>("SELECT character_images_json FROM characters WHERE id = 'hero'").pluck().get()
  const list = ({ db }: Machine, ...names: string[]) =>
    db.prepare('UPDATE characters SET character_images_json = ?').run(JSON.stringify(names.map(path)))
  list(a, 'face')
  const deletion = { entityType: 'character', entityId: 'hero', explicitRemovedLocalPaths: [path('back')] }
  recordWorkspaceImageEntitySyncSnapshot(a.db, 'p1', deletion)
  await a.flush('p1')
  await b.flush('p1')
  expect(imagesOf(b)).toBe(JSON.stringify([path('face')]))
  expect(b.db.prepare('SELECT path FROM removed_images').pluck().all()).toEqual([path('back')])

  list(b, 'face', 'back')
  b.db.exec('UPDATE cloud_sync_entities SET dirty = 0')
  await b.load()
  await expect.poll(() => imagesOf(b)).toBe(JSON.stringify([path('face')]))
})
