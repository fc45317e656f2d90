import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import type { VqCanvasEvent } from '@shared/canvas/session'
import { expect, onTestFinished, test, vi } from 'vitest'
import { VqCanvasHost } from './host'
import type { CanvasBackendOptions, CanvasHostOptions } from './options'

/** What a sound backend does; each test appends the rest of its own. */
const BACKEND = `
import { createServer } from 'node:http'
const answers = { '/health': {} }
const server = createServer(async (request, response) => {
  let body = ''
  for await (const chunk of request) body += chunk
  const answer = answers[request.url]
  response.statusCode = answer ? 200 : 404
  response.end(JSON.stringify(typeof answer === 'function' ? answer(body && JSON.parse(body), request) : answer))
})
const bound = new Promise((resolve) => server.listen(0, '127.0.0.1', () => resolve(server.address().port)))
const line = (message) => JSON.stringify({ type: 'tidewren-canvas-ready', version: ' 1.2.0 ', ...message }) + '\\n'
const sayReady = async (more) => process.stdout.write(line({ port: await bound, ...more }))
`

const at = (chapterId: string, projectId = 'p1') => ({ projectId, chapterId })
const request = (scope = at('c1'), mode = 'editable') => ({
  scope,
  mode,
  projectTitle: '渡口',
  chapterTitle: '第一集',
  permissions: ['read'],
  managedAssets: [],
})

function hostOf(script: string, backend: Partial<CanvasBackendOptions> = {}, options: Partial<CanvasHostOptions> = {}) {
  const path = join(temporaryDirectory(), 'backend.mjs')
  writeFileSync(path, BACKEND + script)
  const events: VqCanvasEvent[] = []
  const host = new VqCanvasHost({
    backend: { command: process.execPath, args: [path], ...backend },
    sessionScope: 'project',
    onEvent: (event) => events.push(event),
    ...options,
  })
  onTestFinished(() => host.close())
  const states = () => events.flatMap((event) => (event.type === 'state' ? [event.state] : []))
  return { host, events, states }
}

const isRunning = (pid: unknown) => {
  try {
    return process.kill(Number(pid), 0)
  } catch {
    return false
  }
}

test('one backend serves the chapters of a project; another project or mode gets a new one', async () => {
  vi.stubEnv('SOME_API_KEY', 'secret')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { host, states } = hostOf(
    `answers['/about'] = (_, { headers }) => ({ pid: process.pid, env: process.env, headers, args: process.argv.slice(2) })
     answers['/api/vq/tasks'] = ({ scope }) => ({ scope: { ...scope, chapterId: 'c9' }, taskId: 't', status: 'queued' })
     await sayReady({ workPort: 1 })`,
    { env: { FROM: 'options', TIDEWREN_CANVAS_PORT: '80' } },
    { backendEnvironmentFactory: async () => ({ FROM: 'factory' }) },
  )
  const about = async (scope = at('c1')) => (await host.requestJson('GET', '/about', scope)) as Record<string, unknown>

  const [session, joined] = await Promise.all([host.open(request()), host.open(request(at('c2')))])
  expect(session).toMatchObject({ scope: at('c1'), backendVersion: '1.2.0', state: 'running', mode: 'editable' })
  expect(joined).toEqual({ ...session, scope: at('c2') })
  expect(host.getRequestOriginsForHost()).toEqual([session.baseUrl, 'http://127.0.0.1:1'])
  await expect(about()).rejects.toThrow('request scope')
  await expect(host.requestJson('GET', '//10.0.0.1/health', at('c2'))).rejects.toThrow('escaped the loopback session')
  await expect(host.submitTask({ scope: at('c2'), nodeId: 'n' })).rejects.toThrow('task result scope')

  const first = await about(at('c2'))
  const token = host.getSessionTokenForHost()
  expect(first).toMatchObject({
    headers: { 'x-tidewren-canvas-token': token, 'x-tidewren-canvas-scope': 'p1:c2' },
    env: { FROM: 'factory', TIDEWREN_CANVAS_PORT: '0', TIDEWREN_CANVAS_LOCAL_TOKEN: token, PATH: process.env.PATH },
    args: ['--host=127.0.0.1', '--port=0', '--embedded', `--session-id=${session.sessionId}`],
  })
  expect(first.env).not.toHaveProperty('SOME_API_KEY')

  await host.open(request(at('c2'), 'readonly'))
  expect(isRunning(first.pid)).toBe(false)
  const second = await about(at('c2'))
  // Each waits for the one before; none is left behind.
  const others = ['p2', 'p3'].map((projectId) => host.open(request(at('c1', projectId))))
  expect((await Promise.all(others)).map(({ scope }) => scope.projectId)).toEqual(['p2', 'p3'])
  expect(isRunning(second.pid)).toBe(false)
  await host.close()
  const restarted = ['starting', 'running', 'closing', 'stopped']
  expect(states()).toEqual([...restarted, ...restarted, ...restarted, ...restarted])
})

test.each<[string, string, string, Partial<CanvasBackendOptions>?]>([
  [
    'ends at once',
    `console.error('端口被占用'); process.exit(1)`,
    '砚舟画布 backend exited before ready (1): 端口被占用',
  ],
  ['is killed', `process.kill(process.pid, 'SIGKILL')`, '砚舟画布 backend exited before ready (unknown/SIGKILL)'],
  ['names no version', `await sayReady({ version: ' ' })`, '砚舟画布 backend ready message has no version'],
  ['names a port twice', `await sayReady({ mediaPort: await bound })`, 'returned duplicate channel ports'],
  ['garbles its ready line', `console.log('{"type":"tidewren-canvas-ready",')`, 'JSON'],
  [
    'is another version',
    'await sayReady()',
    'version mismatch: expected 2.0.0, got 1.2.0',
    { expectedVersion: '2.0.0' },
  ],
  ['is unwell', `delete answers['/health']; await sayReady()`, '砚舟画布 backend request failed (404)'],
  ['stays silent', 'await bound', 'Timed out waiting for 砚舟画布 backend readiness', { startupTimeoutMs: 1 }],
  ['is missing', '', 'ENOENT', { command: '/nowhere/node' }],
])('a backend that %s fails the opening and is not left running', async (_, script, error, backend) => {
  const { host, states, events } = hostOf(script, backend)
  await expect(host.open(request())).rejects.toThrow(error)
  expect(states().at(-1)).toBe('error')
  expect(host.getSession()).toBeUndefined()
  expect(events.some(({ type }) => type === 'backend-exit')).toBe(false)
})

test('the ready line is found in pieces, between other lines and in front of a flood', async () => {
  const { host } = hostOf(`
    const bytes = Buffer.from('启动中\\n{"type":"log"}\\n' + line({ port: await bound, version: '版本一' }))
    const cut = bytes.lastIndexOf('本') + 1
    process.stdout.write(bytes.subarray(0, cut))
    setTimeout(() => process.stdout.write(Buffer.concat([bytes.subarray(cut), Buffer.alloc(100_000, 'x')])), 50)`)
  expect(await host.open(request())).toMatchObject({ backendVersion: '版本一' })
})

test('closing cancels an opening at any point, even with a backend that ignores the request to end', async () => {
  const { host, states } = hostOf(`process.on('SIGTERM', () => {}); console.error(process.pid)`, undefined, {
    onBackendStderr: (text) => started(Number(text)),
  })
  let started = (_pid: number) => {}
  const pid = new Promise<number>((resolve) => (started = resolve))
  const opening = expect(host.open(request())).rejects.toThrow('backend exited before ready (unknown/SIGKILL)')
  await pid
  await host.close()
  await opening
  expect(isRunning(await pid)).toBe(false)
  expect(states()).toEqual(['starting', 'error', 'stopped'])

  const early = hostOf('await sayReady()')
  const cancelled = expect(early.host.open(request())).rejects.toThrow('砚舟画布 canvas open cancelled')
  await early.host.close()
  await cancelled
  expect(early.states()).toEqual(['error', 'stopped'])
})

test('a backend that ends by itself is reported and not started again; the next opening works', async () => {
  const { host, events } = hostOf(`answers['/end'] = () => process.exit(7); await sayReady()`)
  const { sessionId } = await host.open(request())
  await host.requestJson('GET', '/end', at('c1')).catch(() => {})
  await expect.poll(() => host.getState()).toBe('error')
  expect(events.slice(-2)).toEqual([
    { type: 'state', state: 'error', message: '砚舟画布 backend exited (7)' },
    { type: 'backend-exit', state: 'error', sessionId, message: 'backend exited (7)' },
  ])
  await expect(host.requestJson('GET', '/health', at('c1'))).rejects.toThrow('砚舟画布 canvas session is not open')
  expect((await host.open(request())).sessionId).not.toBe(sessionId)
})

test('storyboards are read by the backend, which may refuse', async () => {
  const { host } = hostOf(`
    answers['/api/vq/storyboard-videos'] = ({ text }) => JSON.parse(text)
    await sayReady()`)
  await host.open(request())
  const parse = (answer: unknown) => host.parseStoryboardVideos(at('c1'), JSON.stringify(answer))
  expect(await parse({ videos: [1] })).toEqual({ videos: [1], warnings: [] })
  await expect(parse({ error: '没有视频编号' })).rejects.toThrow('没有视频编号')
  await expect(parse({ videos: [] })).rejects.toThrow('自动分镜未返回有效视频片段')
})

test('the host keeps some arguments for itself', () => {
  expect(() => hostOf('', { args: ['--port=80'] })).toThrow(
    '砚舟画布 backend argument is managed by the host: --port=80',
  )
})
