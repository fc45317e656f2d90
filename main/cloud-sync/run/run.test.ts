/*
 * Runs the sync end to end on machines that share one test cloud, and checks both what was sent
 * and what each machine holds afterwards. Tests built on `openDrama` start with project `p1` open
 * on `a` and `b`, edit one, run it, then run the other and read it. That order matters, since `b`
 * can only receive what has already reached the cloud. Outages and refusals are faults set on the
 * cloud or a spy on the client, lifted midway to see whether the edit still arrives.
 */
import type { CharacterRecord } from '@shared/characters/types'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { asRecord } from '@shared/values'
import { BUILT_IN_VISUAL_STYLE_PRESETS } from '@shared/visual-style/built-in-presets'
import { applyVisualStylePreset } from '@shared/visual-style/profile-changes'
import { waitUntil } from '@tests/waits'
import { expect, it, vi } from 'vitest'
import { CloudWorkspaceHttpError } from '../answers'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { aTie, edit, type Machine, openBoundWorkspace, openOnTwoMachines, retrySync } from '../testing'
import { createRequestsAfterMarks } from './after-marks'

const API = '/api/desktop/workspace-sync/'

/**
 * The hero has to stay the first character, because `rename` and `nameAt` go by index 0. `hero`
 * overrides single fields of it, such as its images.
 */
async function openDrama(ownerType: CloudOwnerType, hero: Partial<CharacterRecord> = {}) {
  const chapters = ['c1', 'c2'].map((id) => aChapter({ id, content: `<p>${id}</p>` }))
  const payload = aPayload({ chapters, characters: [aCharacter({ id: 'hero', name: '林晚', ...hero })] })
  const opened = await openOnTwoMachines(ownerType, payload)
  const { cloud, cloudProjectId } = opened
  const patchPath = `${API}projects/${cloudProjectId}/patch`
  /** The ids of the operations that the cloud has been sent. */
  const operations = () =>
    cloud.requests.filter(({ path }) => path === patchPath).map(({ body }) => asRecord(body).operationId)
  // `operations` reads the request log anew at each call, so it also counts patches that were
  // refused or never answered.
  return { ...opened, patchPath, operations }
}

/** All that travels, by its hash. */
const recordsOf = ({ db }: Machine) =>
  Object.fromEntries(buildWorkspaceCloudEntities(db, 'p1').map((entity) => [entityKey(entity), entity.payloadHash]))

/**
 * Changes one record only, which is why the tests below can expect exactly one pending entity or
 * one operation from it.
 */
const rename = (machine: Machine, name: string) =>
  edit(machine, (page) => (page.workspaces.p1!.characters[0]!.name = name))
const nameAt = async ({ load }: Machine) => (await load()).workspaces.p1!.characters[0]!.name

it.each<CloudOwnerType>(['personal', 'team'])(
  'a %s project opens elsewhere as it is, and then nobody sends anything',
  async (ownerType) => {
    const { a, b, imported, opened, operations } = await openDrama(ownerType)
    expect(imported).toMatchObject({ success: true, result: { chapterVerification: { remoteChapterCount: 2 } } })
    expect(opened).toMatchObject({ success: true, result: { localProjectId: 'p1', skippedEntities: [] } })
    expect(recordsOf(b)).toEqual(recordsOf(a))
    // Each machine runs twice, so that a record sent back merely because it had been received
    // would show up as an operation.
    for (const machine of [a, b, a, b]) expect(await machine.flush('p1')).toBe(true)
    expect(operations()).toEqual([])
  },
)

it('an edit travels, and the order with it', async () => {
  const { a, b, operations } = await openDrama('personal')
  await edit(a, (page) => {
    page.workspaces.p1!.characters[0]!.name = '林夜'
    page.workspaces.p1!.chapters.reverse()
  })
  await a.flush('p1')
  await b.flush('p1')
  expect(await nameAt(b)).toBe('林夜')
  expect((await b.load()).workspaces.p1!.chapters.map(({ id }) => id)).toEqual(['c2', 'c1'])
  for (const machine of [a, b, a, b]) await machine.flush('p1')
  // The new name and the reversed chapters share one patch. The four extra runs show that neither
  // machine echoes it.
  expect(operations()).toHaveLength(1)
})

it('an unanswered patch goes out again as it was, and the edit made since follows', async () => {
  const { cloud, a, b, patchPath, operations } = await openDrama('team')
  // The cloud logs the request but the sender gets no answer, so the sender cannot know whether
  // the patch was applied and must repeat it under the same `operationId`.
  const fault = cloud.fault({ path: patchPath, close: 'before-answer', times: Number.POSITIVE_INFINITY })
  await rename(a, '林夜')
  await a.flush('p1')
  const [first] = operations()
  fault.release()
  await rename(a, '林霜')
  expect(await retrySync(a)).toMatchObject({ errors: [], state: { status: 'synced' } })
  expect(new Set(operations()).size).toBe(2)
  // The old operation is sent once more just before the new one: with ids x, x, y the last x is at
  // index 1, which is 3 - 2. The new name must not slip into the repeated patch.
  expect(operations().lastIndexOf(first)).toBe(operations().length - 2)
  await retrySync(b)
  expect(await nameAt(b)).toBe('林霜')
})

// A 403 is not among the statuses that `isAboutThisPatch` accepts, so the patch is not parted and
// the push stops. The page comes with status 200 but is no usable answer, so the same operation
// stays up for another attempt.
it.each<[string, object, string]>([
  ['a refusal', { status: 403 }, 'blocked'],
  ["a proxy's page", { status: 200, body: '<html></html>' }, 'retry'],
])('%s leaves the edit to be sent, and the next retry mends it', async (_, fault, status) => {
  const { cloud, a, b, patchPath } = await openDrama('team')
  const { release } = cloud.fault({ path: patchPath, ...fault, times: Number.POSITIVE_INFINITY })
  await rename(a, '林夜')
  await a.flush('p1')
  expect(await retrySync(a)).toMatchObject({ errors: [{ projectId: 'p1' }], state: { status: 'error' } })
  const open = a.db.prepare("SELECT status FROM cloud_sync_outbox WHERE status <> 'done'")
  // One open row after two runs: a blocked operation is retired before its changes go out in a new
  // one, and a retried one keeps its row.
  expect(open.pluck().all()).toEqual([status])
  release()
  expect(await retrySync(a)).toMatchObject({ errors: [], state: { status: 'synced', lastError: '' } })
  await retrySync(b)
  expect(await nameAt(b)).toBe('林夜')
})

it('a record that the cloud refuses holds up no other, and is hunted for only once', async () => {
  const { a, b, addMachine, cloudProjectId } = await openDrama('personal')
  const { client } = a
  // Taken before the spy is in place; the mock would otherwise call itself.
  const send = client.pushCloudWorkspaceProjectPatch
  let refusesAll = false
  const push = vi.spyOn(client, 'pushCloudWorkspaceProjectPatch').mockImplementation(async (id, request) => {
    const isRefused = refusesAll || JSON.stringify(request).includes('禁词')
    // 422 counts as an objection to the patch itself, which is what makes `sendPatches` part it.
    if (isRefused) throw new CloudWorkspaceHttpError('内容不合规', { status: 422 })
    return send(id, request)
  })
  // Only index 0 is falsy, so `n0` alone carries the refused word. If all 51 new records share one
  // patch, halving towards it goes 51, 25, 12, 6, 3, 1: at most six refusals in a row, below the
  // limit of eight.
  const cast = Array.from({ length: 50 }, (_, index) => aCharacter({ id: `n${index}`, name: index ? '路人' : '禁词' }))
  await edit(a, ({ workspaces: { p1 } }) => {
    p1!.characters.push(...cast)
    p1!.characterRelationships.push(aTie('hero', 'n0'))
  })
  await a.flush('p1')
  await b.flush('p1')
  // The hero and the 49 accepted newcomers; only `n0` is still absent.
  expect((await b.load()).workspaces.p1!.characters).toHaveLength(50)
  // This machine opens the project while the tie is in the cloud and the character it points to is
  // not.
  const late = await addMachine('甲')
  await late.channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType: 'personal' })

  push.mockClear()
  await rename(a, '林夜')
  await a.flush('p1')
  await b.flush('p1')
  expect(await nameAt(b)).toBe('林夜')
  // One call carries the new name, the other `n0` by itself. Its hash is unchanged and already
  // noted as refused, so no second round of halving starts.
  expect(push).toHaveBeenCalledTimes(2)

  refusesAll = true
  await edit(a, ({ workspaces: { p1 } }) => {
    for (const character of p1!.characters) character.name += '甲'
  })
  push.mockClear()
  expect(await retrySync(a)).toMatchObject({ pushed: 0, state: { status: 'error', lastError: '内容不合规' } })
  // Were the 51 characters one patch, it would take 13 calls: after the eighth refusal in a row
  // the remaining parts go out whole. Halving to the end would take 101.
  expect(push.mock.calls.length).toBeLessThan(20)
  refusesAll = false
  // The suffix added above left the refused word in the name, so only a new name lets this record
  // pass.
  await edit(a, ({ workspaces: { p1 } }) => void (p1!.characters.find(({ id }) => id === 'n0')!.name = '掌柜'))
  expect(await retrySync(a)).toMatchObject({ errors: [], state: { status: 'synced', lastError: '' } })
  // What refers to the record was in the cloud before it.
  for (const machine of [b, late]) {
    await retrySync(machine)
    expect(recordsOf(machine)).toEqual(recordsOf(a))
  }
})

it('what was edited without a connection goes by itself when it is back', async () => {
  const { cloud, a, b } = await openDrama('personal')
  const fault = cloud.fault({ path: API, close: 'at-once', times: Number.POSITIVE_INFINITY })
  await rename(a, '林夜')
  expect(await retrySync(a)).toMatchObject({ state: { status: 'error', pendingAutomaticEntities: 1 } })
  fault.release()
  // Only `b` is run here. The name can arrive only if `a` sends it by its own timer.
  await waitUntil(async () => (await retrySync(b)) && (await nameAt(b)) === '林夜')
})

const chooseStyle = (machine: Machine, presetId: string) =>
  edit(machine, ({ workspaces: { p1 } }) => {
    p1!.visualStyleProfile = applyVisualStylePreset(p1!.visualStyleProfile, presetId)
  })
const styleAt = async ({ stored }: Machine) => (await stored()).workspaces.p1!.visualStyleProfile?.presetId
const [FIRST, SECOND, THIRD] = BUILT_IN_VISUAL_STYLE_PRESETS.map(({ id }) => id) as [string, string, string]

it('a team draws its cards in one style, and nobody’s own choice goes without a word', async () => {
  const { a, b } = await openDrama('team')
  await chooseStyle(a, FIRST)
  for (const machine of [a, b])
    expect(await retrySync(machine)).toMatchObject({ errors: [], state: { status: 'synced' } })
  expect(await styleAt(b)).toBe(FIRST)
  await b.channels.invoke('pauseWorkspaceCloudSync', { projectId: 'p1' })
  // The pause keeps this choice on `b`, so that the one made on `a` reaches the cloud first and
  // `b` then pushes on top of an outdated state.
  await chooseStyle(b, SECOND)
  await chooseStyle(a, THIRD)
  await retrySync(a)
  await b.channels.invoke('resumeWorkspaceCloudSync', { projectId: 'p1' })
  for (const machine of [b, a, b]) await retrySync(machine)
  for (const machine of [a, b]) expect(await styleAt(machine)).toBe(THIRD)
  const notices = b.channels.events('onWorkspacePatch').flatMap(({ notice }) => notice ?? [])
  // Exactly one notice, although `b` ran twice after resuming.
  expect(notices).toEqual([expect.stringContaining('的同一处内容在别处也改过')])
})

it('a cloud that takes no style from a team is asked once, and takes the cards', async () => {
  const { cloud, a, b, patchPath, operations } = await openDrama('team')
  const refusal = { path: patchPath, entityType: 'visual_style_profile', status: 403 }
  const fault = cloud.fault({ ...refusal, times: Number.POSITIVE_INFINITY })
  await chooseStyle(a, FIRST)
  await rename(a, '林夜')
  await a.flush('p1')
  // The refused style was sent alone and its operation closed as done, so the run has no failure
  // and the card's new name still gets through.
  const asked = operations().length
  await chooseStyle(a, SECOND)
  await a.flush('p1')
  // The second choice has another hash, yet is not sent: `keepingStyle` holds for the project, not
  // for one version of the style.
  expect(operations()).toHaveLength(asked)
  await retrySync(b)
  expect(await nameAt(b)).toBe('林夜')
  expect(await styleAt(b)).toBeUndefined()
  expect(await retrySync(a)).toMatchObject({ errors: [], state: { status: 'synced', keepsStyle: true } })
  fault.release()
  // A retry asks the cloud about the style again, and what it sends is the current choice, not the
  // one refused first.
  expect(await retrySync(a)).toMatchObject({ errors: [], state: { status: 'synced', keepsStyle: false } })
  await retrySync(b)
  expect(await styleAt(b)).toBe(SECOND)
})

it('what one machine ties to a character goes with it when another has deleted that', async () => {
  const { a, b } = await openDrama('personal')
  await edit(b, ({ workspaces: { p1 } }) => {
    p1!.characters.push(aCharacter({ id: 'rival', name: '周岚' }))
    p1!.characterRelationships.push(aTie('hero', 'rival'))
  })
  // `a` has not seen the rival yet, so the last character it removes is the hero.
  await edit(a, ({ workspaces }) => void workspaces.p1!.characters.pop())
  // `a` goes first, so the deletion is in the cloud before `b` sends a tie to the deleted
  // character.
  for (const machine of [a, b, a, b]) await retrySync(machine)
  for (const machine of [a, b]) expect((await machine.load()).workspaces.p1!.characterRelationships).toEqual([])
  expect(recordsOf(b)).toEqual(recordsOf(a))
})

it('a work that could not be read without a connection is read after the next start', async () => {
  const { cloud, a, b } = await openDrama('personal')
  await rename(b, '林夜')
  await retrySync(b)
  const fault = cloud.fault({ path: API, close: 'at-once', times: Number.POSITIVE_INFINITY })
  // Nothing is pending on `a`, so no unsent edit could prompt the later run; what is due is a
  // read.
  expect(await retrySync(a)).toMatchObject({ state: { status: 'error', pendingAutomaticEntities: 0 } })
  fault.release()
  await a.channels.invoke('runWorkspaceCloudAutoSync', { reason: 'startup-pending' })
  expect(await nameAt(a)).toBe('林夜')
})

it.each<[CloudOwnerType, ('chapters' | 'characters')[], object | undefined]>([
  ['personal', ['chapters'], { reason: 'workspace-mutation', projectId: 'p1' }],
  ['team', ['chapters'], undefined],
  ['team', ['characters', 'chapters'], { reason: 'graph-entity-change', projectId: 'p1', immediate: true }],
])('what a write to a %s project’s %s asks for', async (ownerType, lists, request) => {
  const chapters = [aChapter({ content: '<p>夜雨</p>' })]
  const bound = await openBoundWorkspace(ownerType, aPayload({ chapters, characters: [aCharacter()] }))
  const requestAfterMarks = createRequestsAfterMarks()
  const write = async (list: 'chapters' | 'characters', name: string) => {
    const page = await bound.load()
    // Sets both fields so that one helper serves both lists: a chapter shows `title`, a character
    // `name`.
    Object.assign(page.workspaces.p1![list][0]!, { title: name, name })
    await bound.save(page)
  }
  for (const list of lists) await write(list, '新')
  expect(requestAfterMarks(bound.db, 'p1')).toEqual(request)
  await write('chapters', '更新')
  // The earlier character write must not count again: for a team, a chapter alone asks for
  // nothing.
  expect(requestAfterMarks(bound.db, 'p1')).toEqual(ownerType === 'team' ? undefined : request)
})

it('nothing goes or comes while a project is paused, and all of it afterwards', async () => {
  const { a, b, operations } = await openDrama('team')
  const request = { projectId: 'p1' }
  expect(await a.channels.invoke('pauseWorkspaceCloudSync', request)).toMatchObject({ success: true })
  await rename(a, '林夜')
  expect(await retrySync(a)).toMatchObject({ skipped: 1, state: { status: 'local', pendingAutomaticEntities: 1 } })
  // Even a push by the user fails here, as `tryPush` checks the binding before it sends anything.
  expect(await a.channels.invoke('pushWorkspaceCloudPatches', request)).toMatchObject({ success: false })
  expect(operations()).toEqual([])
  expect(await a.channels.invoke('resumeWorkspaceCloudSync', request)).toMatchObject({ success: true })
  await a.flush('p1')
  await retrySync(b)
  expect(await nameAt(b)).toBe('林夜')
})

it('an edit that follows a pause stays here, though a run was under way', async () => {
  const { cloud, a, cloudProjectId, operations } = await openDrama('personal')
  const changes = `${API}projects/${cloudProjectId}/changes`
  const before = cloud.requestsTo(changes).length
  const reading = cloud.fault({ path: changes, stall: 'headers' })
  const run = retrySync(a)
  // Waits until the run is held in its read, counted from the requests made before; pausing sooner
  // would only test a run that starts paused.
  await cloud.waitForRequest(changes, before + 1)
  await a.channels.invoke('pauseWorkspaceCloudSync', { projectId: 'p1' })
  await rename(a, '林夜')
  reading.release()
  expect(await run).toMatchObject({ pushed: 0, state: { status: 'local' } })
  expect(operations()).toEqual([])
})

it('what waits for a lost file says so, and what the user pushes goes without it', async () => {
  const gone = 'assets/projects/p1/characters/hero/gone.png'
  const { a, b } = await openDrama('personal', { characterImages: [gone] })
  await rename(a, '林夜')
  const warning = '“林夜”的修改还没有同步：本机没有原始文件 gone.png，云端也没有。补上或移除它后会继续同步'
  expect(await retrySync(a)).toMatchObject({ warnings: [{ warning }], state: { status: 'error', lastError: warning } })
  await retrySync(b)
  // The automatic run holds back the whole record, not just the image, so the new name waits too.
  expect(await nameAt(b)).toBe('林晚')
  expect(await a.channels.invoke('pushWorkspaceCloudPatches', { projectId: 'p1' })).toMatchObject({ success: true })
  await retrySync(b)
  const heroAt = async ({ load }: Machine) => (await load()).workspaces.p1!.characters[0]
  expect(await heroAt(b)).toMatchObject({ name: '林夜', characterImages: [] })
  // The image is left out only of what is sent. The local record keeps its path, and the next run
  // neither sends it again nor empties it.
  expect(await heroAt(a)).toMatchObject({ characterImages: [gone] })
  expect(await retrySync(a)).toMatchObject({ pushed: 0, state: { status: 'synced' } })
})
