import { mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { OUTPUT_WAITS } from '@shared/external-jobs/types'
import { writeLibTv } from '@tests/harness/libtv'
import { expect, test } from 'vitest'
import { executorContext } from '../testing'
import { createLibTvExecutor, libTvOutputUrl, planALibTvId } from './libtv'

const NODE = { libTvProjectId: 'p', libTvNodeId: 'node-7' }
const OUTPUT = 'https://cdn.libtv.example/x/view?filename=Clip.MP4&sig=abc'

function createExecutor(
  url: unknown = OUTPUT,
  respond = () => new Response('video'),
  domains = 'other.example, LibTV.example',
) {
  const home = temporaryDirectory()
  const data = join(home, 'data')
  const login = join(data, 'private/tools/libtv-cli/auth')
  mkdirSync(login, { recursive: true })
  mkdirSync(join(home, '.libtv'))
  const program = writeLibTv(join(home, '.libtv'), 'node-7', url)
  const requests: [string, RequestInit?][] = []
  const executor = createLibTvExecutor({
    canvas: { libtvCli: 'libtv', data },
    env: { ...process.env, libtv_token: 'secret', PLOTVANE_LIBTV_DOMAINS: domains },
    home,
    outputsFolder: join(home, 'outputs'),
    fetch: async (address, init) => {
      requests.push([String(address), init])
      return respond()
    },
  })
  const run = async (payload: object = NODE, paths?: string[], more?: Parameters<typeof executorContext>[2]) => {
    expect(await executor.hasInstalledPlanALibTv()).toBe(true)
    return executor.runPlanALibTv(executorContext({ ...payload }, paths, more))
  }
  return { executor, run, program, login, requests, outputs: () => readdirSync(join(home, 'outputs')) }
}

test('a node is run on the login of the component, and its output fetched without any', async () => {
  const { run, program, login, requests, outputs } = createExecutor([OUTPUT, 'https://elsewhere.example'])
  const { outputPath, mimeType, upstreamTaskId } = await run()
  expect([mimeType, upstreamTaskId]).toEqual(['text/plain', 'p:node-7'])
  expect(readFileSync(outputPath, 'utf8')).toBe('video')
  expect(outputs()).toEqual([basename(outputPath)])
  expect(outputPath).toMatch(/[\da-f-]{36}\.mp4$/)
  expect(program.calls()).toEqual([
    `node node-7 -p p LIBTV_CONFIG_DIR=${login}`,
    `node node-7 -p p --run LIBTV_CONFIG_DIR=${login}`,
    `node node-7 -p p LIBTV_CONFIG_DIR=${login}`,
  ])
  expect(requests).toEqual([[OUTPUT, expect.objectContaining({ credentials: 'omit', redirect: 'error' })]])
})

test('what a run that was cut off has ordered is fetched, and not ordered again', async () => {
  const { executor, run, program, requests } = createExecutor()
  const runs = () => program.calls().filter((call) => call.includes('--run')).length
  let trace = ''
  const leaveTrace = async (left: string) => {
    expect(runs()).toBe(0)
    trace = left
    throw new Error('cut off')
  }
  await expect(run(NODE, [], { leaveTrace })).rejects.toThrow('cut off')

  const made = 'https://cdn.libtv.example/x/view?filename=Next.MP4&sig=def'
  program.make([made])
  await run(NODE, [], { trace })
  const order = { ...executorContext({}).request, jobId: 'job-1', fencingToken: 1, executionMode: 'libtv_cli' } as const
  const { signal } = new AbortController()
  await executor.collectPlanALibTv({ ...order, trace }, signal)
  expect([runs(), requests.map(([address]) => address)]).toEqual([0, [made, made]])

  const ended = JSON.stringify({ ...JSON.parse(trace), startedAt: 0 })
  const sameSignedAnew = OUTPUT.replace('abc', 'xyz')
  for (const nothingNew of ['', sameSignedAnew]) {
    program.make(nothingNew)
    expect(await executor.collectPlanALibTv({ ...order, trace: ended }, signal)).toBeUndefined()
  }
  await run(NODE, [], { trace: ended })
  expect(runs()).toBe(1)
})

test.each([
  ['what a run has made is fetched when only its connection was lost', 2, true],
  ['a run that the service refuses has failed', 1, false],
])('%s', async (_, failures, isMade) => {
  const { run, program, requests } = createExecutor()
  const made = 'https://cdn.libtv.example/next.mp4'
  const leaveTrace = async () => {
    program.failNext(failures)
    program.make(made)
  }
  const outcome = run(NODE, [], { leaveTrace })
  await (isMade ? outcome : expect(outcome).rejects.toThrow('Command failed'))
  expect(requests.map(([address]) => address)).toEqual(isMade ? [made] : [])
  expect(program.calls().filter((call) => call.includes('--run'))).toHaveLength(1)
})

test('what cannot end well is refused before the node runs', async () => {
  const { run, program } = createExecutor()
  await expect(run(NODE, ['/picture.png'])).rejects.toThrow(
    'LibTV references must be connected in the selected LibTV node',
  )
  await expect(run({ ...NODE, libTvNodeId: 'node-8' })).rejects.toThrow('LibTV could not verify the selected node')
  await expect(run({ ...NODE, libTvNodeId: '--help' })).rejects.toThrow(
    'LibTV project or node ID is missing or invalid',
  )
  expect(program.calls().filter((call) => call.includes('--run'))).toEqual([])

  expect(planALibTvId('a'.repeat(96))).toHaveLength(96)
  expect(() => planALibTvId('a'.repeat(97))).toThrow('missing or invalid')
  const withoutDomains = createExecutor(OUTPUT, undefined, ' , ')
  expect(await withoutDomains.executor.hasInstalledPlanALibTv()).toBe(false)
})

test('an output counts only where the service itself has it', () => {
  const read = (url: unknown) => libTvOutputUrl({ url }, ['other.example', 'libtv.example']).hostname
  expect([read('https://libtv.example/a.mp4'), read(['https://cdn.LibTV.example/a.mp4'])]).toEqual([
    'libtv.example',
    'cdn.libtv.example',
  ])
  const refused = [
    'http://cdn.libtv.example/a.mp4',
    'https://cdn.libtv.example:8443/a.mp4',
    'https://me@libtv.example/a.mp4',
    'https://notlibtv.example/a.mp4',
    'a.mp4',
  ]
  for (const url of refused) expect(() => read(url), url).toThrow('LibTV returned an unrecognized media URL')
})

test('a download whose connection breaks is begun anew', async () => {
  const breaking = new ReadableStream({
    start(stream) {
      stream.enqueue(Buffer.from('vi'))
      stream.error(new TypeError('terminated'))
    },
  })
  const answers = [new Response(breaking), new Response('video')]
  const { run, program, outputs } = createExecutor(OUTPUT, () => answers.shift()!)
  const { outputPath } = await run()
  expect([readFileSync(outputPath, 'utf8'), outputs()]).toEqual(['video', [basename(outputPath)]])
  expect(program.calls().filter((call) => call.includes('--run'))).toHaveLength(1)
})

test.each([
  [200, 'Plan A media download was empty'],
  [404, 'Plan A media download failed with HTTP 404'],
  [503, `${OUTPUT_WAITS}: Plan A media download failed with HTTP 503`],
])(
  'a download that fails with %i leaves no file, and tells whether the output can be had later',
  async (status, message) => {
    const { run, outputs } = createExecutor(OUTPUT, () => new Response('', { status }))
    await expect(run()).rejects.toMatchObject({ message, upstreamTaskId: 'p:node-7' })
    expect(outputs()).toEqual([])
  },
)
