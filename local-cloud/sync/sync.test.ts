/*
 * Runs a whole cloud on a temporary directory and speaks to it as two signed-in machines of one
 * team would. `startTeam` imports a small work as revision 1, and each test builds on that number,
 * so the revisions and base revisions in the tests are counted from there. `talk` folds status and
 * body into one object for matching, and `patch` makes the body of a change. The tests cover
 * importing, conflicts, paging, rights, histories, the recycle bin, comments, the event stream and
 * files.
 */
import { createHash } from 'node:crypto'
import { cpSync, existsSync, renameSync, rmSync } from 'node:fs'
import { createMemoryCredentials } from '@desktop/memory/memory-desktop'
import { readServerEvents } from '@main/cloud/tasks/event-stream'
import { AUTHOR, startSignedIn } from '@main/cloud/testing'
import { toDeletedEntity, toEntity } from '@main/cloud-sync/entities/model'
import { temporaryDirectory } from '@main/support/testing'
import { LOCAL_MEDIA_ORIGIN } from '@shared/cloud/local-media'
import { asRecord, parseJson, recordList, type UnknownRecord } from '@shared/values'
import { expect, onTestFinished, test } from 'vitest'
import { startLocalCloud } from '../start'

const API = '/api/desktop/workspace-sync'
/**
 * Both machines use the same local id, as members of a team do who hold the same work. The cloud's
 * own id is found only in the answer to the import.
 */
const LOCAL = 'project-1'

type Client = Awaited<ReturnType<typeof startSignedIn>>['client']

const chapter = (entityId: string, content: string) =>
  toEntity({ projectId: LOCAL, entityType: 'chapter', entityId, payload: { id: entityId, content } })
const character = (entityId: string, name: string) =>
  toEntity({ projectId: LOCAL, entityType: 'character', entityId, payload: { id: entityId, name } })

/**
 * Wraps a client so that an answer can be matched as one flat object. The body is spread after the
 * HTTP status, so a body with a `status` of its own hides it: a comment answers "open" where other
 * calls answer 200.
 */
function talk(client: Client) {
  async function send(method: string, path: string, body?: unknown): Promise<UnknownRecord> {
    const init = body
      ? { method, body: JSON.stringify(body), headers: { 'Content-Type': 'application/json' } }
      : { method }
    const response = await client.duskmereCloudFetch(API + path, init)
    return { status: response.status, ...asRecord(parseJson(await response.text())) }
  }
  const get = (path: string) => send('GET', path)
  const post = (path: string, body: unknown = {}) => send('POST', path, body)
  return { get, post, send }
}

/** A cloud with a work of the team's: the one who brought it, and another member. */
async function startTeam(ownerType = 'team') {
  // The directory is handed back because some tests copy it or move it away under the running
  // cloud.
  const dataDir = temporaryDirectory()
  const { cloud, client, startClient } = await startSignedIn({ dataDir })
  // The second client has its own directory and credentials, so its login does not replace the
  // first one's and it counts as another device.
  const other = startClient({ directory: temporaryDirectory(), credentials: createMemoryCredentials() })
  const { user } = await other.loginDuskmere({ ...AUTHOR, username: '周野' })
  const [a, b] = [talk(client), talk(other)]
  const entities = [
    toEntity({ projectId: LOCAL, entityType: 'project', entityId: LOCAL, payload: { id: LOCAL, title: '长夜' } }),
    chapter('c1', '第一集'),
    character('k1', '林晚'),
  ]
  // The order of a list counts as an entry of the work too: with the three records above, the
  // first version has four entries.
  const listOrder = { chapters: ['c1'] }
  const work = { ownerType, localProjectId: LOCAL, title: '长夜', projectKind: 'short-drama', entities, listOrder }
  const imported = await a.post('/projects/import-local', work)
  const path = `/projects/${imported.cloudProjectId}`
  // The base is the imported revision unless `more` names another. A patch that touches a record
  // changed since then must give a higher base or it meets a conflict.
  const patch = (changes: unknown[], more: object = {}) => ({
    baseRevision: 1,
    writeScope: 'graph-assets',
    changes,
    ...more,
  })
  return { cloud, dataDir, client, other, user, a, b, work, imported, path, patch }
}

test('a work is imported once, a repeated operation is applied once, and both survive a hard end', async () => {
  const { cloud, dataDir, a, b, work, imported, path, patch } = await startTeam()
  expect(imported).toMatchObject({ status: 200, revision: 1, cursor: '1', ownerType: 'team', ownerId: 'team-novel' })
  // The second member brings the same local work and is led to the one that is there, so the team
  // does not end up with two copies.
  const again = await b.post('/projects/import-local', work)
  expect(again).toMatchObject({ cloudProjectId: imported.cloudProjectId, alreadyExists: true })

  const edit = patch([character('k1', '林晚晚')], { operationId: 'op-1' })
  const first = await a.post(`${path}/patch`, edit)
  expect(first).toMatchObject({ revision: 2, conflicts: [], accepted: [{ entityType: 'character', entityId: 'k1' }] })
  // Revision 3 writes over what "op-1" wrote. This is what makes the repetition below telling:
  // applied again, it would bring the older name back.
  await b.post(`${path}/patch`, patch([character('k1', '林小晚')], { baseRevision: 2 }))

  // Copied while the cloud runs, the files are what a hard end leaves behind.
  const left = temporaryDirectory()
  cpSync(dataDir, left, { recursive: true })
  await cloud.stop()
  // The clients still hold the old address, so the new cloud has to listen on the same port.
  const restarted = await startLocalCloud({ dataDir: left, port: Number(new URL(cloud.url).port) })
  onTestFinished(restarted.stop)
  // The cloud stands at revision 3, yet the repeated operation gets its first answer, with
  // revision 2, from what was kept of it.
  expect(await a.post(`${path}/patch`, edit)).toEqual(first)
  const { entities } = await b.get(`${path}/changes?sinceRevision=1&cursor=1`)
  // One entry with the later name shows that the change of the other member survived the copy and
  // that the repetition wrote nothing.
  expect(recordList(entities).map(({ payload }) => asRecord(payload).name)).toEqual(['林小晚'])
})

// Windows does not let a directory be renamed while files in it are open, so the disk cannot be
// taken away there like this.
test.skipIf(process.platform === 'win32')(
  'while the data disk is away, all that needs it fails for now; plugged in again, it has everything',
  async () => {
    const { dataDir, client, a, path, patch, work } = await startTeam()
    const { bytes, sent } = picture()
    const { uploadUrl } = await a.post('/assets/sign-upload', sent)
    const upload = () => client.duskmereUploadToSignedUrl(String(uploadUrl), { method: 'PUT', body: bytes })
    await upload()
    // One word serves as id, name and operation id, so each call is a separate operation on a
    // separate record and no conflict can arise.
    const edit = (name: string) => a.post(`${path}/patch`, patch([character(name, name)], { operationId: name }))
    await edit('先')

    const away = `${dataDir}-away`
    renameSync(dataDir, away)
    // The requests are sent off without waiting for one another, so they meet the missing disk at
    // the same time. They stand for a change, a read, an import, an upload and a commit.
    const needs = [
      ...[edit('中'), a.get(`${path}/changes`), a.post('/projects/import-local', work), upload()],
      a.post('/assets/commit', sent),
    ]
    expect((await Promise.all(needs)).map(({ status }) => status)).toEqual(needs.map(() => 503))
    await expect(client.loginDuskmere(AUTHOR)).rejects.toThrow('磁盘已断开')
    // None of the failed requests may have created the directory again. An empty one in its place
    // would look like a cloud without any works.
    expect(existsSync(dataDir)).toBe(false)

    // Like the disk, the copy has another number.
    cpSync(away, dataDir, { recursive: true })
    rmSync(away, { recursive: true })
    // Import and first edit made revisions 1 and 2. The edit that failed left no trace, so this
    // one is revision 3.
    expect(await edit('后')).toMatchObject({ status: 200, revision: 3 })
    expect(await a.post('/assets/commit', sent)).toMatchObject({ status: 200 })
    await client.ensureDuskmereSession({ forceRefresh: true })
  },
)

test('a change of a record that is newer than its base is a conflict, and the rest of the patch goes in', async () => {
  const { a, b, path, patch } = await startTeam()
  // Both records now stand at revision 2, while the other member still works from revision 1.
  await a.post(`${path}/patch`, patch([character('k1', '甲'), character('k2', '同样')]))
  const answer = await b.post(
    `${path}/patch`,
    patch([character('k1', '乙'), character('k2', '同样'), character('k3', '新')]),
  )
  // "k1" is newer than the base and differs, so it is a conflict. "k2" is newer too but has the
  // same content and is accepted, and "k3" is new. The answer gives both sides of the conflict so
  // that the machine can settle it.
  expect(answer).toMatchObject({
    revision: 3,
    accepted: [{ entityId: 'k2' }, { entityId: 'k3' }],
    conflicts: [{ entityId: 'k1', baseRevision: 1, localPayload: { name: '乙' }, remotePayload: { name: '甲' } }],
  })
  // What the cloud holds already makes no revision: two machines would wake each other for ever.
  const known = patch([
    character('k3', '新'),
    toDeletedEntity({ projectId: LOCAL, entityType: 'character', entityId: 'k9' }),
  ])
  // "k3" has the same content and "k9" was never there to delete. Both are accepted although
  // nothing is written, and the revision stays at 3.
  expect(await a.post(`${path}/patch`, known)).toMatchObject({ revision: 3, conflicts: [], accepted: [{}, {}] })
})

test('changes are the newest states above a revision, tombstones and the order of lists among them', async () => {
  const { a, b, path, patch } = await startTeam()
  const deletion = toDeletedEntity({ projectId: LOCAL, entityType: 'character', entityId: 'k1' })
  await a.post(`${path}/patch`, patch([character('k1', '甲')]))
  await a.post(`${path}/patch`, patch([deletion], { baseRevision: 2, listOrder: { chapters: ['c2', 'c1'] } }))
  // "k1" changed in revisions 2 and 3 but comes once, as the tombstone it is now. The cursor has
  // the revision before its "@", followed by the start of the cloud that gave it.
  expect(await b.get(`${path}/changes?sinceRevision=1&cursor=1`)).toMatchObject({
    projects: [{ localProjectId: LOCAL, revision: 3, title: '长夜', listOrder: { chapters: ['c2', 'c1'] } }],
    entities: [{ entityType: 'character', entityId: 'k1', deleted: true, payload: null }],
    nextRevision: 3,
    nextCursor: expect.stringMatching(/^3@/),
    hasMore: false,
  })
  // The names are pairs of type and id, here "chapter:c1" and "character:k7". The second does not
  // exist and is left out without an error.
  const targeted = await b.get(`${path}/changes?entities=chapter%3Ac1%2Ccharacter%3Ak7`)
  expect(recordList(targeted.entities).map(({ entityId }) => entityId)).toEqual(['c1'])
  // An order alone is news, the same order is not.
  const reordered = { baseRevision: 3, listOrder: { chapters: ['c1', 'c2'] } }
  expect(await a.post(`${path}/patch`, patch([], reordered))).toMatchObject({ revision: 4 })
  expect(await a.post(`${path}/patch`, patch([], reordered))).toMatchObject({ revision: 4 })
})

test('a long answer ends at a whole revision and goes on from there', async () => {
  const { a, path, patch } = await startTeam()
  // "x1" alone is long enough to fill an answer, and "y1" belongs to the same revision 2.
  await a.post(`${path}/patch`, patch([character('x1', 'x'.repeat(4_000_000)), character('y1', '同一版')]))
  await a.post(`${path}/patch`, patch([character('x2', '下一版')], { baseRevision: 2 }))
  const seen: unknown[] = []
  // Reads as a machine does, from each answer's `nextRevision`, until nothing more is announced.
  for (let position = 1, hasMore = true; hasMore; ) {
    const page = await a.get(`${path}/changes?sinceRevision=${position}&cursor=${position}`)
    seen.push(recordList(page.entities).map(({ entityId }) => entityId))
    position = Number(page.nextRevision)
    hasMore = page.hasMore === true
  }
  // "y1" comes with "x1" although the answer is full. If it were cut off between them, the next
  // read, from revision 2 on, would pass over "y1" for good.
  expect(seen).toEqual([['x1', 'y1'], ['x2']])
})

test('an account sees its own works and those of its active team; text needs the role', async () => {
  const { a, b, client, other, user, path, patch, work } = await startTeam()
  // The same local work, brought as a personal one, becomes a second work beside the team's. Hence
  // the first member sees two below and the other one.
  const mine = await a.post('/projects/import-local', { ...work, ownerType: 'personal' })
  expect(await b.get(`/projects/${mine.cloudProjectId}/changes`)).toMatchObject({ status: 403 })
  expect(recordList((await a.get('/bootstrap')).projects)).toHaveLength(2)
  expect(recordList((await b.get('/bootstrap')).projects)).toHaveLength(1)

  const text = patch([chapter('c1', '改')], { writeScope: 'canonical-chapter' })
  // No role has been set for the second member yet, who therefore counts as a leader. It is the
  // scope that fails here: chapter text does not go in under "graph-assets", nor, on the next
  // line, without any scope, as JSON drops an undefined member.
  expect(await b.post(`${path}/patch`, patch([chapter('c1', '改')]))).toMatchObject({ status: 403 })
  expect(await b.post(`${path}/patch`, { ...text, writeScope: undefined })).toMatchObject({ status: 403 })
  await a.send('PATCH', `/teams/team-novel/collaboration-members/${user.id}`, { role: 'member', disciplines: ['剪辑'] })
  expect(await b.get(`${path}/collaboration/board`)).toMatchObject({
    ownerId: 'team-novel',
    currentUser: { id: user.id, projectRole: 'member' },
  })
  // Now the scope is right and the role is not.
  expect(await b.post(`${path}/patch`, text)).toMatchObject({
    status: 403,
    error: { message: '当前为团队正式正文，仅项目经理或组长可编辑' },
  })
  // The role guards the text only, so a plain member may still change a character. Revision 2 also
  // shows that the refused patches left nothing behind.
  expect(await b.post(`${path}/patch`, patch([character('k1', '可以')]))).toMatchObject({ revision: 2 })
  // The first member brought the work to the cloud and manages it whatever the roles say.
  expect(await a.post(`${path}/patch`, text)).toMatchObject({ revision: 3 })

  await other.setDuskmereActiveScope({ activeOrganizationId: 'org-local', activeTeamId: 'team-drama' })
  for (const read of ['changes', 'realtime', 'histories', 'collaboration/board']) {
    expect(await b.get(`${path}/${read}`)).toMatchObject({ status: 403 })
  }
  // The address names a team other than the active one, so its roles cannot be changed from here.
  expect(await b.send('PATCH', `/teams/team-novel/collaboration-members/${user.id}`, {})).toMatchObject({ status: 403 })
  await client.setDuskmereActiveScope({ activeOrganizationId: 'org-local', activeTeamId: 'team-drama' })
  // Personal works stay visible in whichever team is active; the team's work goes out of sight
  // even for the one who brought it.
  expect(recordList((await a.get('/bootstrap')).projects)).toMatchObject([{ ownerType: 'personal' }])
})

test('only volumes with published chapters get a name', async () => {
  const { a, path, patch } = await startTeam()
  const record = { ...chapter('c2', '新的一集'), payload: { content: '新的一集', volumeId: 'v2' } }
  // Ten names are sent, and only "v2" has a chapter in the work. The nine others must not be kept.
  const volumeTitles = { v2: '雪夜', ...Object.fromEntries(Array.from({ length: 9 }, (_, n) => [`none-${n}`, '卷'])) }
  await a.post(`${path}/patch`, patch([record], { writeScope: 'canonical-chapter', volumeTitles }))
  expect(recordList((await a.get(`${path}/changes`)).projects)[0]?.volumeTitles).toEqual({ v2: '雪夜' })
})

test('an earlier version comes back as a new revision, deletions and order included', async () => {
  const { a, b, path, patch } = await startTeam()
  const deletion = toDeletedEntity({ projectId: LOCAL, entityType: 'character', entityId: 'k1' })
  await b.post(`${path}/patch`, patch([deletion, character('k2', '新来的')], { listOrder: { chapters: ['c2', 'c1'] } }))
  const { histories } = await a.get(`${path}/histories`)
  // The newest comes first. Version 2 counts a deletion, a new character and an order; version 1
  // counts the three imported records and their order.
  expect(histories).toMatchObject([
    { id: '2', createdByName: '周野', entityCount: 3 },
    { id: '1', createdByName: '林晚', entityCount: 4 },
  ])
  // Restoring does not turn the number back to 1. It adds a revision on top, so that machines at
  // revision 2 learn of it as they do of any change.
  expect(await a.post(`${path}/histories/1/restore`)).toMatchObject({ revision: 3 })
  // "k2" was unknown in version 1, so going back there means a tombstone for it, while "k1" and
  // the old order return.
  expect(await b.get(`${path}/changes?sinceRevision=2&cursor=2`)).toMatchObject({
    projects: [{ listOrder: { chapters: ['c1'] } }],
    entities: [
      { entityId: 'k1', deleted: false, payload: { name: '林晚' } },
      { entityId: 'k2', deleted: true },
    ],
  })
  // These 57 patches make revisions 4 to 60. Draft n is written on base n and so becomes revision
  // n + 1.
  for (let n = 3; n < 60; n++)
    await a.post(`${path}/patch`, patch([character('k1', `第 ${n} 稿`)], { baseRevision: n }))
  // The newest 50, and those before the two deletions.
  expect(recordList((await a.get(`${path}/histories`)).histories)).toHaveLength(52)
  // Of 60 revisions the newest 50 are 11 to 60, so 10 is the first that is gone. Versions 1 and 2
  // stay, as "k1" was deleted in revision 2 and "k2" in revision 3.
  expect(await a.post(`${path}/histories/10/restore`)).toMatchObject({ status: 404 })
  expect(await a.post(`${path}/histories/11/restore`)).toMatchObject({ revision: 61 })
  // Revision 11 holds draft 10, because each draft is one behind its revision.
  expect(await a.get(`${path}/changes?sinceRevision=60`)).toMatchObject({
    entities: [{ payload: { name: '第 10 稿' } }],
  })
})

test('what a member has deleted can be brought back after any number of changes', async () => {
  const { a, b, path, patch } = await startTeam()
  // The other member makes the changes, and the base always has to be the current revision. The
  // scope lets chapter text through.
  const change = (revision: number, ...changes: unknown[]) =>
    b.post(`${path}/patch`, patch(changes, { baseRevision: revision, writeScope: 'canonical-chapter' }))
  const gone = toDeletedEntity({ projectId: LOCAL, entityType: 'chapter', entityId: 'c1' })
  await change(1, chapter('c1', '改过的第一集'))
  await change(2, gone)
  // Fills revisions 4 to 60 with changes of another chapter, enough to push the deletion in
  // revision 3 out of the newest 50.
  for (let n = 3; n < 60; n++) await change(n, chapter('c2', `第 ${n} 稿`))
  // Whoever means harm writes over what is left of it.
  await change(60, chapter('c1', ''))
  // The second deletion is revision 62, and what it deletes is the empty text. If only the state
  // before the last deletion were kept, the real text would be lost.
  await change(61, gone)
  // Version 2, the state just before the first deletion, is the oldest one kept. Version 3, the
  // deletion itself, has gone, as the next line shows.
  expect(recordList((await a.get(`${path}/histories`)).histories).at(-1)).toMatchObject({ id: '2' })
  expect(await a.post(`${path}/histories/3/restore`)).toMatchObject({ status: 404 })
  expect(await a.post(`${path}/histories/2/restore`)).toMatchObject({ revision: 63 })
  // What comes back is the edited text of revision 2, neither the imported one nor the empty one.
  expect(await a.get(`${path}/changes?entities=chapter%3Ac1`)).toMatchObject({
    entities: [{ deleted: false, payload: { content: '改过的第一集' } }],
  })
})

test('a work in the recycle bin is neither read nor written until it comes back', async () => {
  const { a, b, path, patch, work } = await startTeam()
  await a.post(`${path}/archive`)
  const refusal = { status: 409, error: { details: { code: 'TEAM_PROJECT_ARCHIVED' } } }
  expect(await b.get(`${path}/changes`)).toMatchObject(refusal)
  expect(await b.post(`${path}/patch`, patch([character('k1', '晚了')]))).toMatchObject(refusal)
  expect(await b.post('/projects/import-local', work)).toMatchObject(refusal)
  // The list leaves archived works out unless it is asked for them, and then `deletedAt` tells
  // them apart.
  expect((await b.get('/bootstrap?ownerType=team')).projects).toEqual([])
  expect(await b.get('/bootstrap?ownerType=team&includeArchived=1')).toMatchObject({
    projects: [{ title: '长夜', deletedAt: expect.any(String) }],
  })
  // The other member may bring the work back, not only the one who archived it.
  await b.post(`${path}/unarchive`)
  // Archiving and its reversal make no revision, so a machine that had read up to 1 has nothing to
  // catch up on.
  expect(await b.get(`${path}/changes`)).toMatchObject({ status: 200, nextRevision: 1 })
})

test('a comment can be read and settled by the team', async () => {
  const { a, b, path, user } = await startTeam()
  const comments = `${path}/collaboration/comments`
  const added = await b.post(comments, { revisionId: 'r1', targetType: 'chapter', targetId: 'c1', body: '这里慢了' })
  // This `status` is the comment's, which hides the HTTP status in the object that `talk` returns.
  expect(added).toMatchObject({ status: 'open', authorUserId: user.id, body: '这里慢了' })
  // The first member settles what the other has written: a comment is not its author's alone.
  expect(await a.send('PATCH', `${comments}/${added.id}`, { status: 'resolved' })).toMatchObject({ status: 'resolved' })
  expect(await b.get(`${comments}?revisionId=r1`)).toMatchObject({ comments: [{ id: added.id, status: 'resolved' }] })
  // Comments belong to the revision they were made on and do not show under another.
  expect(await b.get(`${comments}?revisionId=r2`)).toMatchObject({ comments: [] })
})

test('the stream brings what was missed, then what happens, and names who did it', async () => {
  const { client, other, a, path, patch } = await startTeam()
  const { deviceId } = await client.ensureDuskmereSession()
  // Revision 2 is made before anybody listens, so it can reach the stream only as something
  // missed.
  await a.post(`${path}/patch`, patch([character('k1', '错过的')]))
  const stop = new AbortController()
  const listen = (cursor: string) =>
    other.duskmereCloudFetch(`${API}${path}/realtime?cursor=${cursor}`, { signal: stop.signal })
  // The iterator is taken by hand because the test acts between two events; a loop over the stream
  // would not let it.
  const events = readServerEvents((await listen('1')).body!, () => {})[Symbol.asyncIterator]()
  async function next() {
    let event = await events.next()
    // On a busy machine a sign of life comes between.
    while (!event.done && !event.value.data) event = await events.next()
    return parseJson(asRecord(event.value).data)
  }
  const named = (cursor: string, entityId: string) => ({
    type: 'workspace_patch_available',
    cursor,
    deviceId,
    payload: { changedEntities: [{ entityType: 'character', entityId }] },
  })
  expect(await next()).toMatchObject(named('2', 'k1'))
  // Its name alone would be more than the others can listen to.
  const endless = character('k'.repeat(20_000_000), '')
  // The refused patch must not show up in the stream either. The next event is revision 3 with
  // "k2", so nothing was recorded or announced in between.
  expect(await a.post(`${path}/patch`, patch([endless]))).toMatchObject({ status: 422 })
  await a.post(`${path}/patch`, patch([character('k2', '刚刚的')]))
  expect(await next()).toMatchObject(named('3', 'k2'))
  await a.post(`${path}/archive`)
  // Archiving makes no revision but is announced all the same, so that those who have the work
  // open hear of it.
  expect(await next()).toMatchObject({ payload: { archived: true } })
  // The stream would otherwise stay open after the test.
  stop.abort()
})

test('what no machine can process is refused by name, and an unknown member is kept', async () => {
  const { a, b, path, patch } = await startTeam()
  // The name stands in the payload because the refusal has to quote it: a person can find a record
  // by its name, not by "k2".
  const send = (more: object) =>
    a.post(`${path}/patch`, patch([{ ...character('k2', ''), payload: { id: 'k2', name: '周岚', ...more } }]))
  // Lists nested 2500 deep, far beyond what a real record has. The other bad case is a path that
  // climbs out of the folder for assets with "..".
  const tooDeep = JSON.parse(`${'['.repeat(2500)}${']'.repeat(2500)}`)
  for (const more of [{ notes: tooDeep }, { characterImages: ['assets/projects/../../x.png'] }])
    expect(await send(more)).toMatchObject({ status: 422, message: expect.stringContaining('“周岚”') })
  expect(await send({ weather: '暴雨' })).toMatchObject({ status: 200 })
  const { entities } = await b.get(`${path}/changes?sinceRevision=1`)
  // Just one record arrives, with the member that nobody knows still in it. The two refused
  // patches left none.
  expect(recordList(entities)).toMatchObject([{ payload: { name: '周岚', weather: '暴雨' } }])
})

/** A picture of 林晚, as a machine names it. */
function picture(text = 'picture') {
  // The bytes are plain text, which is enough here: the upload is compared by content, not opened
  // as a picture. Another `text` gives another hash for the same place.
  const bytes = Buffer.from(text)
  const localPath = `assets/projects/${LOCAL}/characters/k1/a.png`
  // Where a picture belongs and what it contains are kept apart, so that an answer can be matched
  // against either; `sent` joins them as a machine does.
  const place = { id: 'asset-1', projectId: LOCAL, kind: 'character-image', localPath, entityId: 'k1' }
  const content = { sha256: createHash('sha256').update(bytes).digest('hex'), size: bytes.length, mime: 'image/png' }
  return { bytes, localPath, place, content, sent: { ...place, ...content } }
}

test('files travel over signed addresses and are checked; a lost one is not found', async () => {
  const { cloud, client, other, a, b, path } = await startTeam()
  const { bytes, localPath, place, content, sent } = picture()
  const signed = await a.post('/assets/sign-upload', sent)
  expect(signed.uploadUrl).toContain(LOCAL_MEDIA_ORIGIN)
  const upload = (body: Buffer) => client.duskmereUploadToSignedUrl(String(signed.uploadUrl), { method: 'PUT', body })
  // The address was signed for one content. Other bytes are turned away, and the commit after them
  // finds no file to confirm.
  expect((await upload(Buffer.from('other'))).status).toBe(400)
  expect(await a.post('/assets/commit', sent)).toMatchObject({ status: 409 })
  expect((await upload(bytes)).status).toBe(200)
  const committed = await a.post('/assets/commit', sent)
  expect(committed).toMatchObject({ status: 200, ...content })
  // The second member announces the same content and is told that it is there, which saves a
  // second upload.
  expect(await b.post('/assets/sign-upload', sent)).toMatchObject({ alreadyUploaded: true })

  expect(await b.post(`${path}/assets/resolve`, { localPaths: [localPath] })).toMatchObject({
    assets: [{ ...place, ...content, status: 'active', assetId: committed.assetId }],
  })
  const download = `/assets/${committed.assetId}/download?signedUrl=1`
  const { signedUrl } = await b.get(download)
  const file = await other.duskmereFetchSignedUrl(String(signedUrl), {})
  expect([file.headers.get('content-type'), await file.text()]).toEqual(['image/png', 'picture'])
  // Its address is also one of the browser edition's, and the file may be a page with scripts.
  expect(file.headers.get('content-security-policy')).toMatch(/default-src 'none'.*sandbox/)
  // Puts the hash of another picture into the address and leaves the signature alone. As the
  // signature covers the path, the changed address no longer passes.
  const forged = String(signedUrl).replace(content.sha256, picture('another').content.sha256)
  expect((await other.duskmereFetchSignedUrl(forged, {})).status).toBe(403)

  await other.setDuskmereActiveScope({ activeOrganizationId: 'org-local', activeTeamId: 'team-drama' })
  // Outside the work's team the asset is not found instead of forbidden, so the answer does not
  // tell that it exists.
  expect(await b.get(download)).toMatchObject({ status: 404 })
  await cloud.loseFile(content.sha256)
  // The record of the asset is still there, only its file is gone. The machine gets a plain 404
  // now and not an address that would fail later.
  expect(await a.get(download)).toMatchObject({ status: 404, error: { details: { code: 'NOT_FOUND' } } })
})

test('an earlier version has its pictures, though their files came after it and were deleted since', async () => {
  const { client, a, b, path, patch } = await startTeam()
  const { bytes, localPath, place, sent } = picture()
  const listing = (images: string[]) =>
    toEntity({ ...character('k1', '林晚'), payload: { id: 'k1', name: '林晚', characterImages: images } })
  // Revision 2 lists the picture before its file has been sent, and the asset's own record follows
  // only in revision 3.
  await a.post(`${path}/patch`, patch([listing([localPath])]))
  const { uploadUrl } = await a.post('/assets/sign-upload', sent)
  await client.duskmereUploadToSignedUrl(String(uploadUrl), { method: 'PUT', body: bytes })
  const { assetId } = await a.post('/assets/commit', sent)
  const file = { projectId: LOCAL, entityType: 'asset', entityId: place.id }
  await a.post(`${path}/patch`, patch([toEntity({ ...file, payload: { ...sent, assetId } })], { baseRevision: 2 }))
  // Restores a version and then asks, as the other member, how the picture at that path stands.
  const stateAfterRestoring = async (revision: number) => {
    await a.post(`${path}/histories/${revision}/restore`)
    const { assets } = await b.post(`${path}/assets/resolve`, { localPaths: [localPath] })
    return recordList(assets).map(({ status }) => status)
  }
  // Version 2 has no record of the asset yet, but its character lists the picture. Going back
  // there must not delete the file's record as something that came later.
  expect(await stateAfterRestoring(2)).toEqual(['active'])
  await a.post(`${path}/patch`, patch([listing([]), toDeletedEntity(file)], { baseRevision: 3 }))
  // No character lists the picture in version 1, so its deletion stands. Version 2 lists it, and
  // on the next line restoring that version brings the deleted asset back.
  expect(await stateAfterRestoring(1)).toEqual(['deleted'])
  expect(await stateAfterRestoring(2)).toEqual(['active'])
})

test('a deleted picture is reported as deleted, and as restored once it is there again', async () => {
  const { client, a, b, path, patch } = await startTeam()
  const { bytes, localPath, place, sent } = picture()
  const { uploadUrl } = await a.post('/assets/sign-upload', sent)
  await client.duskmereUploadToSignedUrl(String(uploadUrl), { method: 'PUT', body: bytes })
  const entity = { projectId: LOCAL, entityType: 'asset', entityId: place.id }
  // Answers two things side by side: what has been reported about pictures since a revision, and
  // how the picture stands now.
  const state = async (sinceRevision: number) => {
    const { imageDeletions } = await b.get(`${path}/changes?sinceRevision=${sinceRevision}`)
    const { assets } = await b.post(`${path}/assets/resolve`, { localPaths: [localPath] })
    return [recordList(imageDeletions).map(({ status }) => status), recordList(assets).map(({ status }) => status)]
  }
  // Commits the file, then writes the record that names it. The bytes were uploaded once before,
  // so adding the picture again needs no second upload.
  async function add(baseRevision: number) {
    const { assetId } = await a.post('/assets/commit', sent)
    await a.post(`${path}/patch`, patch([toEntity({ ...entity, payload: { ...sent, assetId } })], { baseRevision }))
  }
  await add(1)
  // A picture that is there for the first time is active but no news in `imageDeletions`.
  // "restored" is kept for one that had been deleted.
  expect(await state(1)).toEqual([[], ['active']])
  await a.post(`${path}/patch`, patch([toDeletedEntity(entity)], { baseRevision: 2 }))
  expect(await state(2)).toEqual([['deleted'], ['deleted']])
  const { imageDeletions } = await b.get(`${path}/changes?sinceRevision=2`)
  // The report names the character that the picture belongs to, so a machine can find the place
  // where it was shown.
  expect(imageDeletions).toMatchObject([{ localPath, targetType: 'character', targetId: 'k1' }])
  await add(3)
  expect(await state(3)).toEqual([['restored'], ['active']])
  // Revision 3 was the deletion, so restoring it deletes the picture again, as revision 5.
  // Restoring version 4 then makes revision 6. Both are reported just like a deletion or an
  // addition made by hand.
  await a.post(`${path}/histories/3/restore`)
  expect(await state(4)).toEqual([['deleted'], ['deleted']])
  await a.post(`${path}/histories/4/restore`)
  expect(await state(5)).toEqual([['restored'], ['active']])
})
