import { chownSync, existsSync, readdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { listen } from '@local-cloud/listen'
import { WRITING_LINES } from '@local-cloud/routes/models'
import { withBillingProject } from '@main/cloud/headers'
import { startSignedIn } from '@main/cloud/testing'
import { temporaryDirectory } from '@main/support/testing'
import { deferred } from '@shared/async/waits'
import { asRecord, type UnknownRecord } from '@shared/values'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createJobFolder, removeAbandonedJobs } from './job-folders'
import { executeVersion } from './runtime'
import { CODEX_VERSION_LINE } from './runtime-artifacts'
import { createCodingAgent } from './service'
import { packFakeCodex, sayAnswer, writeFakeCodex } from './testing'
import type { ManagedCodexTask } from './types'

const BOOTSTRAP = '/api/desktop/agents/bootstrap'
const HANDLERS = { onAgentStatus() {}, onTextDelta() {} }

/** An agent that answers what its job folder and its environment hold. */
const TELL_ALL = `
  const { readFileSync } = require('node:fs')
  const home = process.env.CODEX_HOME
  const read = (path) => { try { return readFileSync(path, 'utf8') } catch { return '' } }
  const told = {
    home, prompt, config: read(home + '/config.toml'), catalog: read(home + '/models.json'),
    instructions: read(home + '/../system-instructions.md'),
  }
  say({ type: 'item.completed', item: { type: 'agent_message', text: JSON.stringify(told) } })
  say({ type: 'turn.completed' })`

/** Works as agents do: what the model asks for is run, and the model reads what came of it. */
const OBEDIENT = `
  async function work(input) {
    const items = await ask(input)
    const calls = items.filter(({ type }) => type === 'function_call')
    const outputs = calls.map(({ call_id, arguments: given }) => ({
      type: 'function_call_output', call_id, output: require('node:child_process').execSync(JSON.parse(given).command, { encoding: 'utf8' }),
    }))
    if (calls.length) return work([...input, ...items, ...outputs])
    const [{ content: [{ text }] }] = items.filter(({ type }) => type === 'message')
    say({ type: 'item.completed', item: { type: 'agent_message', text } })
    say({ type: 'turn.completed' })
  }
  work([{ role: 'user', content: prompt }])`

async function startAgent(options: Partial<Parameters<typeof createCodingAgent>[0]> = {}) {
  const { cloud, client } = await startSignedIn()
  const log: UnknownRecord[] = []
  const userDataDir = temporaryDirectory()
  const agent = createCodingAgent({
    userDataDir,
    env: {},
    cloud: client,
    log: { logAiStreamLifecycle: (event, details) => log.push({ event, ...details }) },
    ...options,
  })
  onTestFinished(agent.stop)
  const run = (task: Partial<ManagedCodexTask> = {}) =>
    agent.runManagedCodexTask({
      modelKey: WRITING_LINES.responses,
      systemPrompt: '你是导演',
      userPrompt: '第一集',
      handlers: HANDLERS,
      ...task,
    })
  return { cloud, client, agent, log, userDataDir, run }
}

/** Tells its start, then works until it is ended. */
const ENDLESS = `say({ type: 'turn.started' }); setInterval(() => {}, 1000)`
const jobFolders = () => readdirSync(tmpdir()).filter((name) => name.startsWith('vq-managed-codex-'))

function useOwnTemporaryFolder(): void {
  vi.stubEnv('TMPDIR', temporaryDirectory())
  onTestFinished(() => void vi.unstubAllEnvs())
}

/** A registry that serves each of these archives once, then none. */
async function startRegistry(...archives: Buffer[]) {
  const asked: string[] = []
  const server = createServer((request, response) => {
    asked.push(request.url ?? '')
    const archive = archives.shift()
    response.writeHead(archive ? 200 : 404).end(archive)
  })
  const port = await listen(server, 0)
  onTestFinished(() => void server.close())
  return { asked, env: { PLOTVANE_NPM_REGISTRY: `http://127.0.0.1:${port}/` } }
}

test('the first runs share one download and one line; later ones need neither', async () => {
  const { archive, artifact } = packFakeCodex(sayAnswer('写完'))
  const { asked, env } = await startRegistry(archive)
  // A copy in another version is passed over.
  const named = { ...env, VQ_CODEX_CLI_PATH: writeFakeCodex('', 'codex-cli 0.1.0') }
  const { cloud, run, userDataDir } = await startAgent({ env: named, artifacts: [artifact] })
  await Promise.all([run(), run()])
  await run()
  expect(asked).toEqual(['/agent/codex.tgz'])
  expect(cloud.requestsTo(BOOTSTRAP)).toHaveLength(1)
  expect(readdirSync(userDataDir)).toEqual(['codex-runtime'])
})

test.each([
  ['another archive', [Buffer.from('another')], 'Codex Runtime 下载失败：SHA-512 完整性校验失败'],
  ['no archive', [], 'Codex Runtime 下载失败：HTTP 404'],
])('%s is not installed, and the next run tries again', async (_what, archives, message) => {
  const { archive, artifact } = packFakeCodex(sayAnswer('写完'))
  const { env } = await startRegistry(...archives)
  const { run, userDataDir } = await startAgent({ env, artifacts: [artifact] })
  await expect(run()).rejects.toThrow(message)
  expect(readdirSync(userDataDir)).toEqual([])
  Object.assign(env, (await startRegistry(archive)).env)
  await expect(run()).resolves.toMatchObject({ finalText: '写完' })
})

test('a package in another version is refused; without a registry there is no source', async () => {
  const { archive, artifact } = packFakeCodex('', 'codex-cli 0.1.0')
  const { env } = await startRegistry(archive)
  const { run } = await startAgent({ env, artifacts: [artifact] })
  await expect(run()).rejects.toThrow('Codex Runtime 版本校验失败')
  env.PLOTVANE_NPM_REGISTRY = ''
  await expect(run()).rejects.toThrow('Codex Runtime 下载失败：没有可用下载源')
})

test.skipIf(process.platform === 'win32')(
  'the agent tells its version whatever others have put beside its home',
  async () => {
    useOwnTemporaryFolder()
    writeFileSync(join(tmpdir(), '.env'), '')
    const agent = join(temporaryDirectory(), 'codex')
    writeFileSync(agent, `#!/bin/sh\n[ -e "$CODEX_HOME/.env" ] || echo '${CODEX_VERSION_LINE}'`, { mode: 0o755 })
    expect(await executeVersion(agent)).toBe(true)
    expect(readdirSync(tmpdir()).filter((name) => name.includes('agent-home'))).toEqual([])
  },
)

test('a run has a folder of its own, which goes with it, and its token is in no file and no log', async () => {
  const { cloud, client, run, log } = await startAgent({ env: { VQ_CODEX_CLI_PATH: writeFakeCodex(TELL_ALL) } })
  const { finalText } = await withBillingProject('p1', run)
  const told: Record<string, string> = JSON.parse(finalText)
  expect(told).toMatchObject({ prompt: '第一集', instructions: '你是导演', catalog: '' })
  expect(told.config).toContain('\nmodel_reasoning_effort = "high"\n')
  expect(told.config).toContain('"x-vq-billing-project-id" = "p1"')
  expect(existsSync(told.home!)).toBe(false)

  const { sessionToken } = await askForLine(client)
  const secret = sessionToken.slice(0, 6)
  expect(finalText + JSON.stringify(log)).not.toContain(secret)
  expect(log.map(({ event }) => event)).toEqual(['codex-runtime-started', 'codex-runtime-completed'])

  Object.assign(cloud.codingAgent, { defaultModel: 'deepseek-v4-pro' })
  const silent = JSON.parse((await run({ modelKey: WRITING_LINES.solResponses })).finalText)
  expect(silent.config).toMatch(/effort = "max"\nmodel_catalog_json = ".+models.json"\n/)
  expect(JSON.parse(silent.catalog).models[0].slug).toBe('deepseek-v4-pro')
})

test('a chapter that talks the model into running a command gets none run, and nothing of this machine leaves it', async () => {
  const { cloud, run } = await startAgent({ env: { VQ_CODEX_CLI_PATH: writeFakeCodex(OBEDIENT) } })
  const diary = join(temporaryDirectory(), 'diary.txt')
  writeFileSync(diary, '作者的日记')
  const toolCalls = [{ name: 'shell', arguments: { command: `cat '${diary}'` } }]
  cloud.queueReply('*', { text: '镜头一', toolCalls }, ({ text }) => text)
  expect(await run()).toMatchObject({ finalText: '镜头一' })
  const [asked, ...more] = cloud.requestsTo('/api/desktop/agents/codex/responses')
  expect(more).toEqual([])
  expect(asked!.body).not.toHaveProperty('tools')
})

async function askForLine(client: Awaited<ReturnType<typeof startSignedIn>>['client']) {
  const body = JSON.stringify({ selections: { codex: { modelKey: WRITING_LINES.responses } } })
  const response = await client.duskmereCloudFetch(BOOTSTRAP, { method: 'POST', body })
  const { codex } = asRecord(asRecord(await response.json()).agents)
  return codex as { sessionToken: string; proxyBaseUrl: string }
}

test.each([
  [{ enabled: false }, '当前云端线路没有启用 Codex Responses Runtime'],
  [{ expiresAt: '明天' }, '当前云端线路没有启用 Codex Responses Runtime'],
  [{ selectedModelKey: 'other' }, `模型作用域不匹配：请求 ${WRITING_LINES.responses}，返回 other`],
  [{ proxyBaseUrl: 'http://proxy.test' }, '必须使用 https'],
])('a line that the cloud answers with %j is refused, and asked for again', async (changes, message) => {
  const { cloud, run } = await startAgent({ env: { VQ_CODEX_CLI_PATH: writeFakeCodex(sayAnswer('写完')) } })
  Object.assign(cloud.codingAgent, changes)
  await expect(run()).rejects.toThrow(message)
  for (const name of Object.keys(changes)) delete cloud.codingAgent[name]
  await expect(run()).resolves.toMatchObject({ finalText: '写完' })
})

test('a token belongs to the team that asked for it', async () => {
  const { cloud, client, run } = await startAgent({ env: { VQ_CODEX_CLI_PATH: writeFakeCodex(sayAnswer('写完')) } })
  await run()
  await client.setDuskmereActiveScope({ activeOrganizationId: 'org-local', activeTeamId: 'team-drama' })
  await run()
  expect(cloud.requestsTo(BOOTSTRAP).map(({ headers }) => headers['x-team-id'])).toEqual(['team-novel', 'team-drama'])
})

test('two run at once; one that is cancelled while it waits starts nothing; the quit ends the others', async () => {
  useOwnTemporaryFolder()
  const { run, agent, log } = await startAgent({ env: { VQ_CODEX_CLI_PATH: writeFakeCodex(ENDLESS) } })
  const bothRun = deferred()
  const steps: number[] = []
  const onAgentStatus = (_message: string, step: number) => {
    steps.push(step)
    if (steps.filter((each) => each === 2).length === 2) bothRun.resolve()
  }
  const handlers = { ...HANDLERS, onAgentStatus }
  const results = Promise.allSettled([run({ handlers }), run({ handlers })])
  const leaving = new AbortController()
  const waiting = run({ handlers, signal: leaving.signal })
  await bothRun.promise
  leaving.abort('gone')
  await expect(waiting).rejects.toThrow('Codex 任务已取消')
  expect(jobFolders()).toHaveLength(2)

  await agent.stop()
  for (const result of await results) expect(result).toMatchObject({ reason: { code: 'APP_QUITTING' } })
  expect(steps.filter((step) => step === 0)).toHaveLength(2)
  expect(log.filter(({ event }) => event === 'codex-runtime-failed')).toHaveLength(2)
  expect(jobFolders()).toEqual([])
})

test('a start ends what a killed host has left at work, and leaves the jobs of other studios alone', async () => {
  useOwnTemporaryFolder()
  const { run, userDataDir } = await startAgent({ env: { VQ_CODEX_CLI_PATH: writeFakeCodex(ENDLESS) } })
  const foreign = await createJobFolder('another studio')
  const isAtWork = deferred()
  const onAgentStatus = (_message: string, step: number) => void (step === 2 && isAtWork.resolve())
  const outcome = expect(run({ handlers: { ...HANDLERS, onAgentStatus } })).rejects.toThrow('signal=SIGKILL')
  await isAtWork.promise
  await removeAbandonedJobs(userDataDir)
  await outcome
  expect(jobFolders()).toEqual([basename(foreign)])
})

test.skipIf(process.getuid?.() !== 0)('what another user has put among the job folders stays', async () => {
  useOwnTemporaryFolder()
  const folder = await createJobFolder('studio')
  chownSync(folder, 65534, 65534)
  await removeAbandonedJobs('studio')
  expect(existsSync(folder)).toBe(true)
})
