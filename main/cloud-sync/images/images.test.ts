import { applyImageListChange, type ImageListChange } from '@main/assets/rows'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import {
  classifyWorkspaceImagePublicationError,
  type ImagePublicationIssueCode,
} from '@shared/cloud-sync/image-publication'
import type { ImageListOperation } from '@shared/images/list-operations'
import { aCharacter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { edit, type Machine, openBoundWorkspace, openOnTwoMachines, retrySync } from '../testing'
import { readDurableWorkspaceImageOperations } from './operations'
import { noteImageListChange } from './publications'
import { deriveWorkspaceImageOperation } from './saved-lists'

const HERO = { projectId: 'p1', entityType: 'character', entityId: 'hero' } as const
/** Of a library, so that no files are needed. */
const image = (name: string) => `cloud-asset://p1/${name}`
const nameOf = (path: string) => path.split('/').at(-1)

/** "remove:a:b" names `a` among the images and `b` among the removed ones. */
function changeOf(text: string): ImageListChange {
  const [operation, images = '', removed = ''] = text.split(':')
  const listed = { images: [...images].map(image), removedImages: [...removed].map(image) }
  return { ...HERO, operation: operation as ImageListOperation, ...listed }
}

function change(db: SqliteDatabase, ...changes: (string | ImageListChange)[]): void {
  for (const made of changes.map((each) => (typeof each === 'string' ? changeOf(each) : each))) {
    inTransaction(db, () => {
      applyImageListChange(db, made)
      noteImageListChange(db, made)
    })
  }
}

const book = () =>
  aPayload({ characters: [aCharacter({ id: 'hero', characterImages: [...'abc'].map(image), description: '信使' })] })

it.each([
  ['add:d', 'add:e', 'add:de'],
  ['remove:a', 'remove::b', 'remove::ab'],
  ['remove::a', 'add:a', 'add:a'],
  ['add:de', 'remove::d', 'remove:e:d'],
  ['reorder:cab', 'remove::b', 'reorder:ca:b'],
  ['remove::a', 'replace:b:c', 'replace:b:c'],
])('%s and %s wait as %s', async (first, second, expected) => {
  const { db } = await openBoundWorkspace('team', book())
  change(db, first, second)
  const { operation: imagePatchOperation, images, removedImages } = changeOf(expected)
  const waiting = readDurableWorkspaceImageOperations(db, 'p1').get('character:hero')
  expect(waiting).toMatchObject({ imagePatchOperation, images, removedImages })
})

it.each<CloudOwnerType>(['personal', 'team'])(
  'pictures changed on one machine of a %s work survive an edit on the other',
  async (ownerType) => {
    const { a, b } = await openOnTwoMachines(ownerType, book())
    await a.channels.invoke('pauseWorkspaceCloudSync', { projectId: 'p1' })
    change(a.db, 'add:d', 'remove::b', 'add:e')
    await edit(b, ({ workspaces }) => (workspaces.p1!.characters[0]!.description = '邮局的信使'))
    await retrySync(b)
    await a.channels.invoke('resumeWorkspaceCloudSync', { projectId: 'p1' })
    await retrySync(a)
    await retrySync(b)

    const heroAt = async ({ load }: Machine) => (await load()).workspaces.p1!.characters[0]!
    for (const machine of [a, b]) {
      const { description, characterImages } = await heroAt(machine)
      expect([description, characterImages.map(nameOf)]).toEqual(['邮局的信使', ['a', 'c', 'd', 'e']])
    }
    expect(a.db.prepare('SELECT * FROM cloud_sync_image_publications').all()).toEqual([])
  },
)

it('pictures that two members change at the same time: no deletion is undone, and no addition lost', async () => {
  const cases = [
    { one: 'remove::b', other: 'reorder:cba', expected: 'ca' },
    { one: 'add:e', other: 'replace:d:abc', expected: 'de' },
    { one: 'delete', other: 'add:d', expected: 'abcd' },
    { one: 'delete', other: 'remove::b', expected: undefined },
  ]
  const cast = cases.map((_, id) => aCharacter({ id: String(id), characterImages: [...'abc'].map(image) }))
  const { a, b } = await openOnTwoMachines('team', aPayload({ characters: cast }))
  await b.channels.invoke('pauseWorkspaceCloudSync', { projectId: 'p1' })
  for (const [index, { one, other }] of cases.entries()) {
    const entityId = String(index)
    if (one === 'delete') a.db.prepare('DELETE FROM characters WHERE id = ?').run(entityId)
    else change(a.db, { ...changeOf(one), entityId })
    change(b.db, { ...changeOf(other), entityId })
  }
  await retrySync(a)
  await b.channels.invoke('resumeWorkspaceCloudSync', { projectId: 'p1' })
  await retrySync(b)
  await retrySync(a)
  for (const { load } of [a, b]) {
    const { characters } = (await load()).workspaces.p1!
    const listed = cases.map((_, id) => characters.find((character) => character.id === String(id))?.characterImages)
    expect(listed.map((images) => images?.map(nameOf).join(''))).toEqual(cases.map(({ expected }) => expected))
  }
})

it('tells of pictures that do not reach the team, until they have', async () => {
  const { cloud, a } = await openOnTwoMachines('team', book())
  const statuses = async () => {
    const answer = await a.channels.invoke('listWorkspaceImagePublicationStatuses', { projectId: 'p1' })
    return answer.success && answer.result
  }
  const path = '/api/desktop/workspace-sync/'
  const fault = cloud.fault({ path, status: 503, times: Number.POSITIVE_INFINITY })
  change(a.db, 'add:d')
  expect(await statuses()).toMatchObject([{ ...HERO, state: 'pending', requiresAttention: false }])
  for (let attempt = 0; attempt < 3; attempt++) await retrySync(a)
  expect(await statuses()).toMatchObject([{ ...HERO, state: 'error', retryable: true, requiresAttention: true }])
  const publishAgain = () => a.channels.invoke('publishWorkspaceImageCandidate', HERO)
  expect(await publishAgain()).toMatchObject({ success: false })
  fault.release()
  expect(await publishAgain()).toEqual({ success: true })
  expect(await statuses()).toEqual([])
})

it('pictures that have reached the team count as published, also when their card was written on meanwhile', async () => {
  const { cloud, a, cloudProjectId } = await openOnTwoMachines('team', book())
  change(a.db, 'add:d')
  const path = `/api/desktop/workspace-sync/projects/${cloudProjectId}/patch`
  const slow = cloud.fault({ path, stall: 'answer' })
  const publishing = a.channels.invoke('publishWorkspaceImageCandidate', HERO)
  await cloud.waitForRequest(path)
  await edit(a, ({ workspaces }) => (workspaces.p1!.characters[0]!.description = '邮局的信使'))
  slow.release()
  expect(await publishing).toEqual({ success: true })
})

it('a card whose picture is nowhere to be found waits, and says why', async () => {
  const characterImages = ['assets/projects/p1/characters/hero/lost.png']
  const { a } = await openOnTwoMachines('team', aPayload({ characters: [aCharacter({ id: 'hero', characterImages })] }))
  await edit(a, ({ workspaces }) => (workspaces.p1!.characters[0]!.description = '邮局的信使'))
  await retrySync(a)
  expect(await a.channels.invoke('listWorkspaceImagePublicationStatuses', { projectId: 'p1' })).toMatchObject({
    result: [{ ...HERO, issueCode: 'source-missing', retryable: false, requiresAttention: true }],
  })
})

it.each<[string, ImagePublicationIssueCode]>([
  ['本机原图缺失，上传已停止', 'source-missing'],
  ['其他成员正在发布', 'lease-busy'],
  ['Lease_Expired', 'lease-busy'],
  ['HTTP 409', 'conflict'],
  ['错误 14091', 'publish-failed'],
  ['cosine', 'upload-failed'],
  ['', 'publish-failed'],
])('the failure "%s" is %s', (message, issueCode) => {
  expect(classifyWorkspaceImagePublicationError(new Error(message)).issueCode).toBe(issueCode)
})

it.each([
  ['ab', 'ba', 'reorder:ba'],
  ['ab', 'a', 'remove::b'],
  ['a', 'b', 'replace:b:a'],
  ['a', 'ab', 'add:ab'],
  ['ab', 'ab', undefined],
])('from %s to %s a list was changed by %s', (previous, next, expected) => {
  const derived = deriveWorkspaceImageOperation(HERO, [...previous].map(image), [...next].map(image))
  const operationId = expect.stringMatching(/^derived-image:[0-9a-f]{32}$/)
  expect(derived).toEqual(expected && { ...changeOf(expected), operationId })
})
