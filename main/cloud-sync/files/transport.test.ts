import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import { aCharacter, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { startSharedCloud } from '../testing'

const PNG = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')
const picture = (text: string) => Buffer.concat([PNG, Buffer.from(text)])
const path = (name: string) => `assets/projects/p1/characters/hero/${name}.png`
const _sha256 = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

type Machine = Awaited<ReturnType<Awaited<ReturnType<typeof startSharedCloud>>['addMachine']>>

const fileOf = ({ dataDirectory }: Machine, localPath: string) => join(dataDirectory, localPath)
const read = (machine: Machine, localPath: string) => readFileSync(fileOf(machine, localPath))

function write(machine: Machine, localPath: string, bytes: Buffer): void {
  mkdirSync(dirname(fileOf(machine, localPath)), { recursive: true })
  writeFileSync(fileOf(machine, localPath), bytes)
}

/** Two machines with one project. The first has imported it with its files; the second has read none of them yet. */
async function openOnTwo(ownerType: CloudOwnerType) {
  const { cloud, addMachine } = await startSharedCloud()
  const hero = aCharacter({ id: 'hero', avatar: path('face'), characterImages: [path('face'), path('back')] })
  const projects = [aProject({ selectedReferenceWorkIds: ['book'] })]
  const a = await addMachine('甲', aPayload({ characters: [hero] }, { projects }))
  write(a, path('face'), picture('正面'))
  write(a, path('back'), picture('背面'))
  await a.store.referenceTexts.write('book', '第一章 夜雨')
  const imported = await a.channels.invoke('importLocalCloudProject', {
    projectId: 'p1',
    userConfirmed: true,
    ownerType,
  })
  const b = await addMachine(ownerType === 'team' ? '乙' : '甲')
  const previews = await b.channels.invoke('getWorkspaceCloudProjectPreviews', { ownerType })
  const { cloudProjectId } = (previews.success && previews.result.projects[0]) || { cloudProjectId: '' }
  await a.flush('p1')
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
