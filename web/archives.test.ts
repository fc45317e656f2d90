/*
 * Drives the whole web adapter against a stubbed backend and checks three traces: the requests
 * that went out, the downloads that were started, and the notes left in local storage. The helpers
 * build on each other: one opens a signed-in adapter, the next also lists a space, and both empty
 * the list of requests so that a test sees only its own. Much of the checking is about what must
 * not be sent once a precondition fails.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createWebPlatformAdapter } from './adapter'

const MIGRATIONS = '/api/vq-web/archive-migrations'
const SHA = 'a'.repeat(64)
/**
 * The colon of "personal:a" is encoded in the key, so this has to match the tenant of the space
 * below.
 */
const MARKER = 'vq-web-legacy-archive-import:personal%3Aa'

const downloads: string[] = []

beforeEach(() => {
  localStorage.clear()
  downloads.length = 0
  // The real URL class is extended, not replaced, because the code under test still parses
  // addresses with it.
  vi.stubGlobal('URL', Object.assign(URL, { createObjectURL: () => 'blob:text', revokeObjectURL: () => {} }))
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    // The attribute gives the address as it was written; the property would resolve a relative one
    // against the page.
    downloads.push(`${this.download} ${this.getAttribute('href')}`)
  })
})

/** What the backend answers to a request, by its action or else its path. */
type Answers = Record<string, unknown>

async function openAdapter(answers: Answers = {}) {
  const sent: string[] = []
  const api = createWebPlatformAdapter({
    async fetchImpl(path, { body }) {
      // A form carries its action as a field, other requests carry it in their JSON. A GET has no
      // body and thus no action, so it is recorded by its path.
      const action = body instanceof FormData ? body.get('action') : JSON.parse(String(body ?? '{}')).action
      sent.push(action ?? path)
      const session = { session: { user: { id: 'a' } } }
      // A request without a prepared answer gets the session, which is how the sign-in below
      // succeeds.
      return Response.json({ success: true, result: answers[action ?? path] ?? session })
    },
    lockManager: { request: async (_: string, work: () => unknown) => work() } as unknown as LockManager,
  })
  // Loads the session of user "a", which the members for archives need before they do anything.
  await api.getDuskmereSession?.()
  sent.length = 0
  return { api, sent }
}

test('an export is saved under its plain name, and only from where the backend may offer it', async () => {
  const { api } = await openAdapter({
    exportProjectArchive: { downloadUrl: 'https://elsewhere/book.pvan', fileName: '书.pvan' },
    exportPerformanceDiagnostics: { downloadUrl: '/api/vq-web/exports?exportId=1', count: 7 },
  })
  const chapter = { title: '雨', content: '雨停了' }
  await api.exportChapterTxt?.({ ...chapter, defaultFileName: '书/第一章.txt' })
  // Nothing follows the last separator here, so the name falls back to "chapter.txt".
  await api.exportChapterTxt?.({ ...chapter, defaultFileName: '书\\' })
  await api.exportText?.({ rawText: '# 报告', textFormat: 'markdown', title: '审阅' })
  // Taking the entries out empties the list, so the next check starts from nothing.
  expect(downloads.splice(0)).toEqual(['第一章.txt blob:text', 'chapter.txt blob:text', '审阅.md blob:text'])

  expect(await api.exportProjectArchive?.({ projectId: 'p' })).toMatchObject({
    success: false,
    error: 'Browser download is unavailable for this export',
  })
  expect(downloads).toEqual([])

  expect(await api.exportPerformanceDiagnostics?.()).toMatchObject({ count: 7 })
  // With events recorded in the page, the export is built here and counts 2; before that it came
  // from the backend and counted 7.
  await api.recordPerformanceEvents?.([{}, {}] as never)
  expect(await api.exportPerformanceDiagnostics?.()).toMatchObject({ count: 2 })
  expect(downloads).toEqual([
    'performance-diagnostics.json /api/vq-web/exports?exportId=1',
    'performance-diagnostics.json blob:text',
  ])
})

const task = {
  uploadId: 'u',
  phase: 'inspect',
  status: 'succeeded',
  createdAt: '2026-01-01T00:00:00.000Z',
  preview: { title: '书', previewHash: 'h', entityCount: 1, mediaCount: 0, mediaBytes: 0, excluded: [] },
}
const space = { tenantId: 'personal:a', ownerType: 'personal', ownerName: '甲', modules: ['chapters'], tasks: [task] }
/**
 * Five bytes, so a part size of 2 asks for three addresses.
 */
const archive = new File(['12345'], '书.pvan')
const { signal } = new AbortController()

async function openSpace(answers: Answers = {}) {
  const opened = await openAdapter({ [MIGRATIONS]: space, ...answers })
  // The tests must pass on this very object: the session fence is looked up by identity, and an
  // equal copy would be refused.
  const held = await opened.api.listArchiveMigrations()
  opened.sent.length = 0
  return { ...opened, held }
}

test.each([
  ['one link too few', ['https://storage/1', 'https://storage/2'], '无法核对归档分片计划，请刷新任务。'],
  ['a link without protection', ['https://s/1', 'https://s/2', 'http://s/3'], '云端返回了无效的分片上传地址。'],
  ['a link with a fragment', ['https://s/1', 'https://s/2', 'https://s/3#'], '云端返回了无效的分片上传地址。'],
  ['a part without a tag', ['https://s/1', 'https://s/lost', 'https://s/3'], '第 2 片上传未确认，请刷新任务后处理。'],
])('an archive is not looked through after %s', async (_, urls, error) => {
  const puts: string[] = []
  vi.stubGlobal('fetch', async (address: string) => {
    puts.push(address)
    // The lost part is answered with success but without a tag, which must count as not arrived.
    return new Response('', { headers: address.endsWith('lost') ? {} : { etag: '"t"' } })
  })
  const { api, held, sent } = await openSpace({ init: { uploadId: 'u', partSize: 2, urls } })
  await expect(api.uploadArchiveMigration(held, archive, ['chapters'], signal, () => {})).rejects.toThrow(error)
  // The list ends at "init", so the inspection was never asked for.
  expect(sent).toEqual([MIGRATIONS, 'init'])
  // Bad plans and addresses are refused before the first part. Only the missing tag shows up
  // during the transfer: two parts went out, the third was not tried.
  expect(puts).toEqual(error.startsWith('第') ? urls.slice(0, 2) : [])
})

test('nothing is done on a preview that has changed, nor for an account that has left', async () => {
  const { api, held, sent } = await openSpace()
  // The current preview has the hash "h", so "older" fails after the refresh and no commit is
  // sent.
  await expect(api.commitArchiveMigration(held, 'u', 'older')).rejects.toThrow('检查结果已变化')
  expect(sent).toEqual([MIGRATIONS])
  await api.logoutDuskmere?.()
  expect(api.isArchiveMigrationSpaceCurrent(held)).toBe(false)
  await expect(api.cancelArchiveMigration(held, 'u')).rejects.toThrow('当前空间或登录已变化')
})

/**
 * Must equal the scope key of the session, or each note would seem to come from another account.
 */
const ACTOR = JSON.stringify(['a', 'personal:a', ''])
const pending = { status: 'pending', actorScope: ACTOR, clientRequestId: 'r', fileSha256: SHA }

// The rows follow the order of the checks on a note, each passing the earlier ones and failing at
// its own. The digest "A" is dropped on reading and so counts as absent.
test.each([
  ['an unreadable note', '1', true, '由其他账号发起'],
  ['a note of another account', { ...pending, actorScope: 'b' }, true, '由其他账号发起'],
  ['a finished import', { status: 'succeeded', actorScope: ACTOR, projectId: 'p' }, true, '（项目 p）'],
  ['an uncertain import', pending, false, '导入结果待核对'],
  ['a note without its request', { ...pending, clientRequestId: ' ' }, true, '没有请求编号'],
  ['a note without a digest', { ...pending, fileSha256: 'A' }, true, '没有归档内容校验值'],
  ['another file', { ...pending, fileSha256: 'b'.repeat(64) }, true, '完全相同的归档文件'],
  ['no obstacle', pending, true, ''],
])('a small archive meets %s', async (_, note, retryUncertain, error) => {
  vi.stubGlobal(
    'Worker',
    class extends EventTarget {
      /**
       * The answer comes while the message is still being posted, so the listener has to be
       * attached before. Each file gets the same digest, and the notes decide whether it matches.
       */
      postMessage = () => this.dispatchEvent(new MessageEvent('message', { data: { sha256: SHA } }))
      terminate() {}
    },
  )
  const { api, held, sent } = await openSpace({ importProjectArchive: { selectedProjectId: 'new' } })
  const stored = typeof note === 'string' ? note : JSON.stringify(note)
  localStorage.setItem(MARKER, stored)
  const importing = api.importLegacyWebArchive(held, archive, { retryUncertain })
  if (error) {
    await expect(importing).rejects.toThrow(error)
    expect(sent).toEqual([MIGRATIONS])
    // A refused import leaves the note exactly as it was, even one that cannot be understood.
    expect(localStorage.getItem(MARKER)).toBe(stored)
    return
  }
  expect(await importing).toEqual({ projectId: 'new', receiptPersisted: true })
  // A receipt for "new" is not cleared by naming another project.
  expect(await api.acknowledgeLegacyWebArchiveImportSucceeded(held, 'another')).toBe(false)
  expect(await api.acknowledgeLegacyWebArchiveImportSucceeded(held, 'new')).toBe(true)
  expect(api.getLegacyWebArchiveImportState(held)).toEqual({ status: 'none' })
})

test('a file chooser that is closed answers like the dialog of the desktop', async () => {
  const { api, sent } = await openAdapter()
  const answer = api.importChapterText?.({ projectTitle: '', projectKind: 'novel' })
  // The chooser must already be in the document when the call returns, since nothing is awaited
  // before this.
  document.querySelector('input[type=file]')?.dispatchEvent(new Event('cancel'))
  expect([await answer, sent]).toEqual([{ success: false, canceled: true }, []])
})
