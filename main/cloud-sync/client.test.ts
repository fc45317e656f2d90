/*
 * Runs the sync client against a faked fetch to pin down the addresses it asks for, what it
 * refuses to send and how it reads failures. The paths recorded by the fake serve as proof in both
 * directions: that a request was formed as expected, and that a refused one never left. The
 * page-by-page reader of changes is tested through the same client.
 */
import type { PatchRequest } from '@shared/cloud-sync/wire'
import { expect, it, vi } from 'vitest'
import { fetchAllCloudWorkspaceProjectChanges } from './all-changes'
import { CloudWorkspaceHttpError, isCloudWorkspaceProjectArchivedError, readCloudErrorDetails } from './answers'
import { createWorkspaceSyncClient } from './client'

/**
 * Plain objects become JSON answers of status 200, while a `Response` passes through as it is, for
 * pages and empty bodies. Paths are kept without the common prefix, in the order of the requests.
 */
function clientThat(answer: (path: string) => Response | object) {
  const paths: string[] = []
  const client = createWorkspaceSyncClient(async (path) => {
    paths.push(path.replace('/api/desktop/workspace-sync/', ''))
    const answered = answer(path)
    return answered instanceof Response ? answered : Response.json(answered)
  })
  return { client, paths }
}

const json = (body: unknown, status = 400) => Response.json(body, { status })
const page = (status: number, statusText = '') =>
  new Response('<!doctype html><title>x</title>', { status, statusText })

// In the nested case the inner code wins over `OUTER` and loses its spaces. An error without words
// falls back to its own JSON as the message, and 600 characters are cut to 500 plus three dots.
it.each<[string, Response, { message: string; code: string }]>([
  ['nothing', new Response('', { status: 500, statusText: 'Oops' }), { message: '500 Oops', code: '' }],
  [
    'an old server',
    page(404),
    { message: '云端同步接口不存在或服务端版本过旧（404），请更新云端服务后重试。', code: '' },
  ],
  ['a proxy', page(502), { message: '云端服务返回了异常页面（502 请求失败），请稍后重试。', code: '' }],
  [
    'a nested error',
    json({ code: 'OUTER', error: { message: '作品已锁定', details: { code: ' LOCKED ' } } }),
    { message: '作品已锁定', code: 'LOCKED' },
  ],
  [
    'words in the inner error only',
    json({ message: '', code: '', error: { message: '作品已锁定', code: 'LOCKED' } }),
    { message: '作品已锁定', code: 'LOCKED' },
  ],
  ['an error without words', json({ error: { code: 'X' } }), { message: '{"error":{"code":"X"}}', code: 'X' }],
  ['a long text', new Response('字'.repeat(600), { status: 500 }), { message: `${'字'.repeat(500)}...`, code: '' }],
])('reads what the cloud says with %s', async (_, response, expected) => {
  expect(await readCloudErrorDetails(response)).toEqual(expected)
})

// The same words count with status 404 and not with 500, so the text alone decides nothing. A
// telling code is enough with status 400 or 403.
it.each<[unknown, boolean]>([
  [new CloudWorkspaceHttpError('读取失败：cloud project not found', { status: 404 }), true],
  [new CloudWorkspaceHttpError('读取失败：cloud project not found', { status: 500 }), false],
  [new CloudWorkspaceHttpError('云端作品不存在', { status: 400, code: 'not_found' }), true],
  [new CloudWorkspaceHttpError('无权访问', { status: 403, code: 'TEAM_PROJECT_ARCHIVED' }), true],
  [new Error('网络不可用'), false],
])('tells a project in the recycle bin from other failures: %s', (error, expected) => {
  expect(isCloudWorkspaceProjectArchivedError(error)).toBe(expected)
})

// Without a `sinceRevision` the first request carries no query at all, and the slash in `a/b` is
// escaped so that it stays one segment. Of the three targets the blank one is dropped, and the
// others are trimmed and joined as `character:x,asset:y` before encoding.
it('asks with the query that a request needs, and no other', async () => {
  const { client, paths } = clientThat(() => ({}))
  await client.fetchCloudWorkspaceProjectChanges({ cloudProjectId: 'a/b' })
  await client.fetchCloudWorkspaceProjectChanges({
    cloudProjectId: 'c',
    sinceRevision: 7,
    ownerType: 'team',
    targetedEntities: [
      { entityType: ' character ', entityId: 'x' },
      { entityType: '', entityId: ' ' },
      { entityType: 'asset', entityId: 'y' },
    ],
  })
  await client.bootstrapCloudWorkspaceSync({ ownerType: 'team', includeArchived: true })
  expect(paths).toEqual([
    'projects/a%2Fb/changes',
    'projects/c/changes?sinceRevision=7&ownerType=team&entities=character%3Ax%2Casset%3Ay',
    'bootstrap?ownerType=team&includeArchived=1',
  ])
})

it('takes nothing but a JSON object for a receipt, and sends no patch that must not go', async () => {
  const change = { op: 'upsert', projectId: 'p', entityId: 'e', payloadHash: 'h', updatedAt: '' } as const
  const patch = (entityType: string, rest: Partial<PatchRequest>): PatchRequest => ({
    schemaVersion: 1,
    baseRevision: 1,
    operationId: 'o',
    changes: [{ ...change, entityType }],
    clientTime: '',
    ownerType: 'personal',
    ...rest,
  })
  vi.spyOn(console, 'info').mockReturnValue()
  // The patch endpoint answers with an HTML page of status 200, which must not pass for a receipt:
  // the client reports it as 502. The capabilities come back as an empty object, which is not
  // enough for associations.
  const { client, paths } = clientThat((path) => (path.endsWith('patch') ? page(200) : {}))
  const push = (entityType: string, rest: Partial<PatchRequest> = {}) =>
    client.pushCloudWorkspaceProjectPatch('c', patch(entityType, rest))
  await expect(push('character')).rejects.toMatchObject({ status: 502, code: 'CLOUD_RECEIPT_INVALID' })
  await expect(push('character', { ownerType: 'team' })).rejects.toThrow(/^TEAM_WORKSPACE_SCOPE_REQUIRED/)
  await expect(push('chapter', { ownerType: 'team', writeScope: 'graph-assets' })).rejects.toThrow(/^TEAM_WORKSPACE/)
  await expect(push('chapter_asset_association')).rejects.toThrow('云端尚未支持单集资产关联同步')
  // Four pushes leave two requests: the first patch, and the question about capabilities that
  // stops the association. Both team patches are refused before anything is sent.
  expect(paths).toEqual(['projects/c/patch', 'capabilities'])

  // An empty body is a valid answer to archiving, but not to a request for histories, which needs
  // JSON.
  const { client: quiet } = clientThat(() => new Response(''))
  expect(await quiet.archiveCloudWorkspaceProject({ cloudProjectId: 'c' })).toEqual({})
  await expect(quiet.fetchCloudWorkspaceProjectHistories({ cloudProjectId: 'c' })).rejects.toThrow(/JSON/)
})

it('reads changes page by page, and stops at a cloud that turns in circles', async () => {
  const pageAt = (revision: number, entities: object[]) => ({
    projects: [{ cloudProjectId: 'c', revision }],
    entities: entities.map((entity) => ({ projectId: 'p', entityType: 'character', deleted: false, ...entity })),
  })
  const pages = [
    { ...pageAt(3, [{ entityId: 'a' }, { entityId: 'gone' }]), nextRevision: 3, hasMore: true },
    // A teammate has deleted it between the two answers.
    { ...pageAt(5, [{ entityId: 'b' }, { entityId: 'gone', deleted: true }]), nextCursor: '5' },
  ]
  // Once both pages are used up, each further answer promises more at the same revision and
  // cursor. The second fetch below would therefore never end if standing still were not noticed.
  const { client, paths } = clientThat(() => pages.shift() ?? { nextRevision: 5, nextCursor: '5', hasMore: true })
  const request = { cloudProjectId: 'c', sinceRevision: 1 }
  // The deletion on the second page replaces the earlier `gone` but keeps its place, so it stands
  // before `b`.
  expect(await fetchAllCloudWorkspaceProjectChanges(client, request)).toMatchObject({
    projects: [{ revision: 5 }],
    entities: [{ entityId: 'a' }, { entityId: 'gone', deleted: true }, { entityId: 'b' }],
    nextRevision: 5,
    cursor: '5',
  })
  // The second request goes on from the `nextRevision` of the first page, 3, and not from the 1
  // that was asked for.
  expect(paths[1]).toBe('projects/c/changes?sinceRevision=3')
  await expect(fetchAllCloudWorkspaceProjectChanges(client, request)).rejects.toThrow('游标未推进')
})
