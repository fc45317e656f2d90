import { readdir, readFile, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTrendsReader } from './fetch'
import { trendsSourceFrom } from './source'

const HOUR_MS = 3600_000

/** Serves `answers` by mirror name. One that is missing there answers 503; null begins an answer and falls silent. */
async function startMirrors(names: string[]) {
  const answers: Record<string, string | null> = {}
  const requests: string[] = []
  const server = createServer(({ url = '' }, response) => {
    requests.push(url.replace(/t=\d+$/, 't='))
    const body = answers[url.split('/')[1] ?? '']
    response.writeHead(body === undefined ? 503 : 200)
    if (body === null) response.write('{')
    else response.end(body)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`
  const PLOTVANE_TRENDS_MIRRORS = names.map((name) => `http://${host}/${name}/{repo}@{branch}/{path}`).join(' , ')
  const source = trendsSourceFrom({
    PLOTVANE_TRENDS_REPO: 'a/b',
    PLOTVANE_TRENDS_BRANCH: 'main',
    PLOTVANE_TRENDS_MIRRORS,
  })
  return { answers, host, source, takeRequests: () => requests.splice(0) }
}

test('the mirror that answered last is asked first, and one without data is passed over', async () => {
  const { answers, source, takeRequests, host } = await startMirrors(['one', 'two', 'three'])
  const fetchWithCache = createTrendsReader(source, temporaryDirectory())
  Object.assign(answers, { one: 'null', two: '<html>', three: '{"a":1}' })
  expect(await fetchWithCache({ filePath: '//x.json' })).toMatchObject({
    data: { a: 1 },
    fromCache: false,
    mirror: host,
  })
  expect(takeRequests()).toEqual(['one', 'two', 'three'].map((name) => `/${name}/a/b@main/x.json?t=`))

  answers.one = '{}'
  await fetchWithCache({ filePath: 'y.json?v=2' })
  expect(takeRequests()).toEqual(['/three/a/b@main/y.json?v=2'])
  delete answers.three
  expect(await fetchWithCache({ filePath: 'z.json' })).toMatchObject({ success: true, data: {} })
})

test('a copy is read for six hours, and longer when no mirror answers', async () => {
  const { answers, source, takeRequests } = await startMirrors(['one'])
  const folder = temporaryDirectory()
  const fetchWithCache = createTrendsReader(source, folder)
  const read = (force?: boolean) => fetchWithCache({ filePath: 'x.json', force })
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())

  expect(await read()).toEqual({ success: false, error: 'HTTP 503' })
  answers.one = '1'
  await read()
  answers.one = '2'
  vi.setSystemTime(Date.now() + 6 * HOUR_MS - 1)
  takeRequests()
  expect(await read()).toMatchObject({ data: 1, fromCache: true })
  expect(takeRequests()).toEqual([])
  expect(await read(true)).toMatchObject({ data: 2, fromCache: false })
  delete answers.one
  vi.setSystemTime(Date.now() + 100 * HOUR_MS)
  expect(await read()).toMatchObject({ success: true, data: 2, fromCache: true })
  expect(await read(true)).toMatchObject({ success: true, data: 2, fromCache: true })

  const file = join(folder, (await readdir(folder))[0] ?? '')
  const record = JSON.parse(await readFile(file, 'utf8'))
  for (const damaged of [
    '{',
    JSON.stringify({ ...record, data: null }),
    JSON.stringify({ ...record, fetchedAt: '1' }),
  ]) {
    await writeFile(file, damaged)
    expect(await read()).toEqual({ success: false, error: 'HTTP 503' })
  }
})

test('a mirror that falls silent within its answer is given up', async () => {
  const { answers, source } = await startMirrors(['one'])
  answers.one = null
  const fetchWithCache = createTrendsReader(source, temporaryDirectory())
  const answer = await fetchWithCache({ filePath: 'x.json', timeoutMs: 50 })
  expect(answer).toEqual({ success: false, error: '榜单读取超时，请稍后刷新' })
})

test('a path that leaves the repository is asked of no mirror', async () => {
  const { source, takeRequests } = await startMirrors(['one'])
  const fetchWithCache = createTrendsReader(source, temporaryDirectory())
  for (const filePath of ['data/../../c/d/x.json', 'data/%2E%2e/x.json', 'data\\..\\x.json'])
    expect(await fetchWithCache({ filePath })).toEqual({ success: false, error: '文件路径无效' })
  expect(await fetchWithCache({ filePath: '/ ' })).toEqual({ success: false, error: '缺少文件路径' })
  expect(takeRequests()).toEqual([])
})

test.each([
  ['http://example.com/{path}', '榜单镜像地址无效：必须使用 https，只有本机地址可以使用 http。'],
  ['', '全部镜像通道均失败'],
])('mirrors "%s" are no source', async (PLOTVANE_TRENDS_MIRRORS, error) => {
  const fetchWithCache = createTrendsReader(trendsSourceFrom({ PLOTVANE_TRENDS_MIRRORS }), temporaryDirectory())
  expect(await fetchWithCache({ filePath: 'x.json' })).toEqual({ success: false, error })
})
