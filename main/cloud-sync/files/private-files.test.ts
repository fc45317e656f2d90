import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createFileDigests } from '@main/support/file-digests'
import { aCharacter, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { localizeCloudProject } from '../pull/pull'
import { type Machine, openBoundWorkspace, retrySync, startSharedCloud } from '../testing'
import { createAssetDownloads } from './download'
import { upsertCloudAssetRecord } from './records'

const PNG = '\x89PNG\r\n\x1a\n'
const PRIVATE = { 'reference-novels/mine.txt': '没有发表过的书', 'assets/projects/mine/covers/1.png': `${PNG}mine` }
const BORROWED = 'assets/projects/ours/covers/1.png'

function write(
  { dataDirectory, store }: Pick<Machine, 'dataDirectory' | 'store'>,
  files: Record<string, string>,
): void {
  // Otherwise the next save takes it for an orphan.
  store.referenceTexts.expectRecord('mine')
  for (const [path, content] of Object.entries(files)) {
    const file = join(dataDirectory, path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, content, path.endsWith('.png') ? 'latin1' : 'utf8')
  }
}

it.each([
  ['taken', {}],
  [
    'replaced',
    { 'reference-novels/mine.txt': 'RIFF    WAVEhis', 'assets/projects/mine/covers/1.png': 'RIFF    WAVEhis' },
  ],
])('a file of one’s own that a teammate’s project names is not %s', async (_, his) => {
  const { cloud, addMachine } = await startSharedCloud()
  const a = await addMachine('甲', aPayload({ characters: [aCharacter({ id: 'hero' })] }))
  write(a, { [BORROWED]: `${PNG}ours`, ...his })
  const pictures = [BORROWED, 'assets/projects/mine/covers/1.png']
  a.db.prepare('UPDATE characters SET character_images_json = ?').run(JSON.stringify(pictures))
  a.db.prepare('UPDATE projects SET reference_works_json = ?').run('["mine"]')
  await a.channels.invoke('importLocalCloudProject', { projectId: 'p1', userConfirmed: true, ownerType: 'team' })
  const sent = cloud.requestsTo('/api/desktop/workspace-sync/assets/').length

  const b = await addMachine('乙', aPayload({}, { projects: [aProject({ id: 'mine' }), aProject({ id: 'ours' })] }))
  write(b, { [BORROWED]: `${PNG}ours`, ...PRIVATE })
  const previews = await b.channels.invoke('getWorkspaceCloudProjectPreviews', { ownerType: 'team' })
  const { cloudProjectId } = (previews.success && previews.result.projects[0]) || { cloudProjectId: '' }
  await b.channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType: 'team' })
  await retrySync(b)
  await b.store.steps.beforeProjectFilesRead('p1')

  const uploads = cloud.requestsTo('/api/desktop/workspace-sync/assets/').slice(sent)
  expect(uploads.filter(({ path }) => path.endsWith('sign-upload'))).toEqual([])
  for (const [path, content] of Object.entries(PRIVATE)) {
    expect(readFileSync(join(b.dataDirectory, path), path.endsWith('.png') ? 'latin1' : 'utf8')).toBe(content)
  }
  const [hero] = (await b.stored()).workspaces.p1!.characters
  expect(hero!.characterImages).toEqual([BORROWED, 'assets/projects/p1/covers/1.png'])
})

it('a file of one’s own is known by whatever name leads to it', async () => {
  const machine = await openBoundWorkspace('team', aPayload({}, { projects: [aProject(), aProject({ id: 'mine' })] }))
  write(machine, { ...PRIVATE, 'assets/projects/p1/covers/2.png': `${PNG}p1` })
  // As on a disk that ignores case.
  symlinkSync(join(machine.dataDirectory, 'assets/projects'), join(machine.dataDirectory, 'assets/PROJECTS'))
  const own = 'assets/projects/mine/covers/1.png'
  const characterImages = [
    ' '.repeat(1001) + own,
    own.replaceAll('/', '\\'),
    own.replace('projects', 'PROJECTS'),
    'assets/projects/p1/covers/2.png',
    'assets/projects/lender/covers/3.png',
  ]
  const voiceReferences = [{ audioPath: `${own.padEnd(1000)}.` }]
  const entity = (entityType: string, entityId: string, payload: object) => {
    return { projectId: 'p1', entityType, entityId, payload, payloadHash: '', updatedAt: '', deleted: false }
  }
  const project = { cloudProjectId: 'cloud-1', localProjectId: 'p1', ownerType: 'team', revision: 2 }
  const payloads = [
    entity('character', 'c', { characterImages, voiceReferences }),
    entity('project', 'p1', { selectedReferenceWorkIds: [' mine '] }),
  ]
  const changes = { projects: [project], entities: payloads } as never
  const [character, work] = localizeCloudProject(machine.db, machine.dataDirectory, 'p1', 'cloud-1', changes)
  expect(character?.payload).toEqual({
    characterImages: [
      'assets/projects/p1/covers/1.png',
      'assets/projects/p1/covers/1.png',
      '',
      ...characterImages.slice(3),
    ],
    voiceReferences: [{ audioPath: expect.stringMatching(/^assets\/projects\/p1\//) }],
  })
  expect(work?.payload).toMatchObject({ selectedReferenceWorkIds: [expect.not.stringMatching(/^\s*mine\s*$/)] })
})

it('a picture that a team’s work has borrowed is only replaced by the work in whose folder it lies', async () => {
  const payload = aPayload({}, { projects: [aProject(), aProject({ id: 'mine' })] })
  const { db, store, dataDirectory } = await openBoundWorkspace('team', payload)
  const localPath = 'assets/projects/mine/covers/1.png'
  write({ dataDirectory, store }, { [localPath]: `${PNG}mine` })
  const content = (text: string) => {
    const bytes = Buffer.from(PNG + text, 'latin1')
    return { sha256: createHash('sha256').update(bytes).digest('hex'), size: bytes.length, mime: 'image/png' }
  }
  const note = (projectId: string) => {
    const file = { id: 'asset', projectId, kind: 'cover', localPath, entityId: '', assetId: 'a', objectKey: 'o' }
    for (const text of ['mine', 'his!']) upsertCloudAssetRecord(db, { ...file, ...content(text), updatedAt: '' })
  }
  const refused = { duskmereCloudFetch: () => Promise.reject(new Error('asked')) } as never
  const downloads = createAssetDownloads({ cloud: refused, workspace: store }, {} as never, createFileDigests())
  note('p1')
  expect(await downloads.ensureWorkspaceCloudAssetFreshByLocalPath(localPath)).toMatchObject({ downloaded: false })
  note('mine')
  await expect(downloads.ensureWorkspaceCloudAssetFreshByLocalPath(localPath)).rejects.toThrow('asked')
})
