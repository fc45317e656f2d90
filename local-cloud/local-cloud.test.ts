/*
 * Starts real local clouds, most of them on temporary folders, and checks them from outside over
 * HTTP, through the studio's own client or through the AI SDK. The first tests cover restarts,
 * tokens and sample answers; a block that runs in four variants then checks writing, with queued
 * replies and with a small model server behind the cloud. The rest deals with ports and copied
 * folders, with what other users of the machine may do, and with uploads, unreachable models and
 * service workers. Tests that restart a cloud stop the earlier one first, unless the clash itself
 * is what they check.
 */
import { execFile } from 'node:child_process'
import { chmodSync, cpSync, readFileSync, renameSync, rmSync, statSync, truncateSync } from 'node:fs'
import { createServer, get } from 'node:http'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { createOpenAI } from '@ai-sdk/openai'
import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import { AUTHOR, startSignedIn } from '@main/cloud/testing'
import { createWritingGateway } from '@main/cloud/writing/gateway'
import { accessKey, passingWebAddress, webAddress } from '@main/support/local-cloud-key'
import { temporaryDirectory } from '@main/support/testing'
import { recordList } from '@shared/values'
import { generateText, type LanguageModel, stepCountIs, streamText, tool } from 'ai'
import { describe, expect, onTestFinished, test } from 'vitest'
import { z } from 'zod'
import { listen } from './listen'
import type { Route } from './route'
import { type LocalCloudOptions, startLocalCloud } from './start'
import { sampleAnswer } from './writing/sample'
import { refusal, startModelServer } from './writing/testing'

test('accounts, sessions and the address survive a restart and damaged files; a second start finds the first', async () => {
  const dataDir = temporaryDirectory()
  const { cloud, client } = await startSignedIn({ dataDir })
  // The first cloud is still running here, so the second start must fail and name the address
  // where the first one answers.
  await expect(startLocalCloud({ dataDir })).rejects.toMatchObject({
    code: 'LOCAL_CLOUD_ALREADY_RUNNING',
    url: cloud.url,
  })
  await cloud.stop()
  // Cutting the files to 100 bytes leaves them present but unreadable, which a start has to
  // survive differently from a missing file.
  for (const name of ['state.json', 'cloud.db']) truncateSync(join(dataDir, name), 100)
  const restarted = await startLocalCloud({ dataDir })
  onTestFinished(restarted.stop)
  // The client dates from before the restart. Its refresh succeeds only if the cloud came back on
  // the same address and still knows the session.
  const { refreshToken } = await client.ensureDuskmereSession({ forceRefresh: true })
  await expect(client.loginDuskmere({ ...AUTHOR, password: 'wrong' })).rejects.toThrow('账号或密码不正确')
  const stored = readFileSync(join(dataDir, 'state.json'), 'utf8')
  for (const secret of [AUTHOR.password, refreshToken]) expect(stored).not.toContain(secret)
})

test('a forged token, a refresh token and a web page are refused', async () => {
  const { cloud, client } = await startSignedIn()
  const { accessToken, refreshToken } = await client.ensureDuskmereSession()
  const status = async (token: string, more = {}) =>
    (await fetch(`${cloud.url}/api/user/models`, { headers: { authorization: `Bearer ${token}`, ...more } })).status
  // Replaces only the last part of the token, at equal length. Header and payload stay genuine, so
  // nothing but the signature check can refuse it.
  const forged = accessToken.replace(/[^.]+$/, (signature) => 'A'.repeat(signature.length))
  // The last request carries a good token, so its 403 comes from the foreign origin alone.
  const statuses = [
    status(accessToken),
    status(forged),
    status(refreshToken),
    status(accessToken, { origin: 'https://page.test' }),
  ]
  expect(await Promise.all(statuses)).toEqual([200, 401, 401, 403])
})

// In the first prompt `{"a":1}` is input and must be passed over for the template behind it;
// `high|low` becomes its first choice, while the empty id and the number stay. The second has
// braces inside a string, which must not end the template early, and the third has no heading
// before it.
test.each([
  [
    '已有：{"a":1}\n返回格式：{"title":"","items":[{"id":"","level":"high|low","note":"一句话"}],"score":0}',
    { title: '示例标题', items: [{ id: '', level: 'high', note: '示例：一句话' }], score: 0 },
  ],
  ['返回格式：\n```json\n{"kind": "draft", "x": "{}"}\n```\n不要解释。', { kind: 'draft', x: '示例：{}' }],
  ['请按此填写 {"name":""}', { name: '示例名称' }],
])('the sample answer fills the template of %j', (content, filled) => {
  expect(JSON.parse(sampleAnswer({ messages: [{ role: 'user', content }] }))).toEqual(filled)
})

/** A model server that first calls a tool and then, given its result, answers. It echoes a wrong key. */
function startToolCallingServer() {
  // Both halves of the call share index 0, so that the reader joins their arguments into
  // `{"chapter":3}`.
  const call = (fields: object) => ({ tool_calls: [{ index: 0, id: 'call-1', function: fields }] })
  const ending = 'data: {"usage":{"prompt_tokens":7,"completion_tokens":5}}\n\ndata: [DONE]\n\n'
  return startModelServer((body, key) => {
    // Repeating the key in the refusal gives the later test something that the cloud has to blank
    // out.
    if (key !== 'key') return refusal(`unknown: ${key}`, 401)
    // The last message tells the two turns apart: a tool's result brings the text, anything else
    // the call.
    const deltas =
      recordList(body.messages).at(-1)?.role === 'tool'
        ? ['第三章', '已读']
        : [call({ name: 'read', arguments: '{"chapter"' }), call({ arguments: ':3}' })]
    // For the model `breaks-off` the stream stops after its deltas, with neither usage nor the
    // closing `[DONE]`.
    return { deltas, tail: body.model === 'breaks-off' ? '' : ending }
  })
}

// Read by the real model kit: what it accepts here, it will accept in the studio.
describe.each([
  ['chat', 'whole'],
  ['chat', 'streamed'],
  ['responses', 'whole'],
  ['responses', 'streamed'],
])('the %s form, %s', (form, delivery) => {
  const tools = {
    read: tool({ inputSchema: z.object({ chapter: z.number() }), execute: ({ chapter }) => `正文 ${chapter}` }),
  }

  async function start(options?: LocalCloudOptions) {
    const { cloud, client } = await startSignedIn(options)
    const gateway = createWritingGateway(client.duskmereCloudFetch, () => {})
    const provider = {
      name: 'cloud',
      apiKey: 'none',
      baseURL: cloud.url,
      fetch: (url: unknown, init?: RequestInit) => gateway({}, url, init),
    }
    // Of `line::m` the model server is to see only `m`, as the test of the passed-on conversation
    // checks.
    const model: LanguageModel =
      form === 'chat' ? createOpenAICompatible(provider)('line::m') : createOpenAI(provider).responses('line::m')

    // The task type travels only inside the system prompt, where the cloud has to find it to
    // choose a queue. Two steps are allowed, one for the tool call and one for the answer after
    // it, and no retries, so that a failure shows at once.
    async function ask(taskType = 'draft') {
      const system = `本次任务类型：${taskType}。`
      const call = {
        model,
        system,
        prompt: '写',
        tools,
        stopWhen: stepCountIs(2),
        maxRetries: 0,
        providerOptions: { openai: { store: false } },
      }
      if (delivery === 'whole') return generateText(call)
      const result = streamText({ ...call, onError: () => {} })
      // A stream reports a failure as one of its parts instead of rejecting, so it is thrown here
      // to make both deliveries fail alike.
      for await (const part of result.fullStream) if (part.type === 'error') throw part.error
      return {
        text: await result.text,
        reasoningText: await result.reasoningText,
        finishReason: await result.finishReason,
        usage: await result.usage,
      }
    }
    return { cloud, ask }
  }

  test('gives the replies queued for a task type, and else marked sample text', async () => {
    const { cloud, ask } = await start()
    // One question uses up the first two replies, the tool call and then the text; the third waits
    // for the next question.
    cloud.queueReply(
      'draft',
      { toolCalls: [{ name: 'read', arguments: { chapter: 3 } }] },
      { reasoning: '想', text: '𠮷'.repeat(30) },
      { reasoning: '只想', cutOff: true },
    )
    // Asked while the draft queue is full: another task type gets sample text and takes nothing
    // from that queue.
    expect((await ask('audit')).text).toContain('示例')
    const answer = await ask()
    // `𠮷` takes two UTF-16 units, so 30 of them count 60, and the one character of reasoning makes
    // 61. A stream that cut such a pair in half would spoil the text.
    expect([answer.text, answer.reasoningText, answer.finishReason, answer.usage.outputTokens]).toEqual([
      '𠮷'.repeat(30),
      '想',
      'stop',
      61,
    ])
    // The second step's prompt holds what the tool returned, which proves that its result reached
    // the cloud.
    expect(cloud.requests.at(-1)).toMatchObject({ taskType: 'draft', prompt: expect.stringContaining('正文 3') })
    // A reply that is cut off while still reasoning has no text and ends with `length` instead of
    // `stop`.
    const cut = await ask()
    expect([cut.text, cut.reasoningText, cut.finishReason]).toEqual(['', '只想', 'length'])
  })

  test('passes a conversation with tools on to a model server', async () => {
    const { url, bodies } = await startToolCallingServer()
    const { ask } = await start({ upstream: { url, key: 'key' } })
    const answer = await ask()
    expect([answer.text, answer.usage.inputTokens]).toEqual(['第三章已读', 7])
    // The second body is the request after the tool ran, so it must carry the whole exchange, with
    // call and result tied by the same id. The 7 input tokens above come from the server's own
    // usage line.
    expect(bodies[1]).toMatchObject({
      model: 'm',
      tools: [{ type: 'function', function: { name: 'read' } }],
      messages: [
        { role: 'system' },
        { role: 'user', content: '写' },
        { tool_calls: [{ id: 'call-1' }] },
        { tool_call_id: 'call-1', content: '正文 3' },
      ],
    })
  })

  test("tells of the model server's failures, without its key and without ending the session", async () => {
    const { url } = await startToolCallingServer()
    const wrongKey = await start({ upstream: { url, key: 'private' } })
    await expect(wrongKey.ask()).rejects.toThrow('（模型服务返回 401：unknown: [REDACTED]）')
    // An answer that stops without its ending must be an error, not pass for a complete one.
    const broken = await start({ upstream: { url, key: 'key', model: 'breaks-off' } })
    await expect(broken.ask()).rejects.toThrow()
  })
})

test('while a stranger has its port, who repeats what it once answered, the cloud serves on another and comes back', async () => {
  const dataDir = temporaryDirectory()
  const first = await startLocalCloud({ dataDir })
  // A genuine answer to challenge 1. Each start asks with a fresh random challenge, so repeating
  // this one proves nothing.
  const heard = await (await fetch(`${first.url}/api/local-cloud/identity?challenge=1`)).text()
  await first.stop()
  // Closing each connection after its answer lets the stranger give up the port promptly later on.
  const stranger = createServer((_, response) => response.setHeader('connection', 'close').end(heard))
  await listen(stranger, Number(new URL(first.url).port))
  const second = await startLocalCloud({ dataDir })
  expect(second.url).not.toBe(first.url)
  const joined = { code: 'LOCAL_CLOUD_ALREADY_RUNNING' }
  // The stranger still holds the home port, so this start can find the running cloud only through
  // the other port kept in the state.
  await expect(startLocalCloud({ dataDir })).rejects.toMatchObject({ ...joined, url: second.url })

  stranger.close()
  // The cloud waits two seconds between attempts to return, so the poll needs a long limit.
  // `String` turns a refused connection into a value, and the poll goes on.
  await expect.poll(() => fetch(first.url).then(() => 'answers', String), { timeout: 10_000 }).toBe('answers')
  // Who has learnt the other address meanwhile still finds it there.
  await expect(startLocalCloud({ dataDir })).rejects.toMatchObject(joined)
  await second.stop()
  const third = await startLocalCloud({ dataDir })
  onTestFinished(third.stop)
  expect(third.url).toBe(first.url)
  // No expectation is needed: this rejects, and fails the test, unless the restarted cloud also
  // listens on the port it used meanwhile.
  await fetch(second.url)
})

test('a copied folder is a cloud of its own, whichever starts first; a moved one keeps its address', async () => {
  const [original, copy, moved] = ['original', 'copy', 'moved'].map((name) => join(temporaryDirectory(), name))
  const startAndStop = async (dataDir: string) => {
    const cloud = await startLocalCloud({ dataDir })
    await cloud.stop()
    return cloud.url
  }
  const first = await startLocalCloud({ dataDir: original })
  // Copied while the original runs, so both folders hold the same state, port included.
  cpSync(original!, copy!, { recursive: true })
  const beside = await startLocalCloud({ dataDir: copy })
  await Promise.all([first.stop(), beside.stop()])
  // The original has stopped and its port is free, yet the copy must stay on the address it got
  // for itself.
  expect(await startAndStop(copy!)).toBe(beside.url)
  expect(beside.url).not.toBe(first.url)

  // Now the copy starts first, with the original at rest, and still must not take the original's
  // address.
  rmSync(copy!, { recursive: true })
  cpSync(original!, copy!, { recursive: true })
  expect(await startAndStop(copy!)).not.toBe(first.url)
  renameSync(original!, moved!)
  expect(await startAndStop(moved!)).toBe(first.url)
})

test('another user of the machine can make no account, store no huge name, and use no other host name', async () => {
  const { cloud } = await startSignedIn()
  const signIn = (username: string) =>
    fetch(`${cloud.url}/api/desktop/auth/login`, {
      method: 'POST',
      body: JSON.stringify({ username, password: 'x', deviceId: 'd' }),
    })
  // A web page can point its own host name at this machine; its requests would then arrive with
  // that name, as this one does. `resume` discards the body so that the connection can finish.
  const rebound = await new Promise((resolve) =>
    get(`${cloud.url}/api/local-cloud/identity`, { headers: { host: 'example.com' } }, (answer) =>
      resolve(answer.resume().statusCode),
    ),
  )
  expect([(await signIn('外人')).status, (await signIn('长'.repeat(1000))).status, rebound]).toEqual([403, 400, 403])
})

test('another user of the machine cannot try one password after another, nor lock the author out by it', async () => {
  const { cloud, client } = await startSignedIn()
  const guess = async (password: string) => {
    const body = JSON.stringify({ ...AUTHOR, password, deviceId: 'd' })
    return (await fetch(`${cloud.url}/api/desktop/auth/login`, { method: 'POST', body })).status
  }
  // Shows that the bare request works with the right password, so the later refusals are due to
  // the guesses.
  expect(await guess(AUTHOR.password)).toBe(200)
  const answers = await Promise.all(Array.from({ length: 30 }, (_, index) => guess(`${index}`)))
  // Of 30 guesses sent together exactly 10 are judged. After that even the right password gets
  // 429, so an answer no longer tells a guesser anything, while the author's own client still
  // signs in.
  expect(answers.filter((status) => status === 403)).toHaveLength(10)
  expect(await guess(AUTHOR.password)).toBe(429)
  await client.loginDuskmere(AUTHOR)
})

test('the address on a command line lets one browser in, and that of the terminal any', async () => {
  const cloud = await startLocalCloud({ dataDir: temporaryDirectory() })
  onTestFinished(cloud.stop)
  const key = accessKey(Number(new URL(cloud.url).port))
  // Being let in means that the page served contains the access key.
  const letsIn = async (address: string) => (await (await fetch(address)).text()).includes(key)
  const passing = passingWebAddress(cloud.url)
  expect(passing).not.toContain(key)
  // These run in order: the passing address works once and is then spent, and a made-up key never
  // works.
  expect([await letsIn(passing), await letsIn(passing), await letsIn(`${cloud.url}/?key=x`)]).toEqual([
    true,
    false,
    false,
  ])
  expect(await letsIn(webAddress(cloud.url))).toBe(true)
})

// Only root may start a process as another user, which the test needs.
test.skipIf(process.platform !== 'linux' || process.getuid?.() !== 0)(
  'the address on a command line is of no use to another user, from whichever address of the machine',
  async () => {
    const cloud = await startLocalCloud({ dataDir: temporaryDirectory() })
    onTestFinished(cloud.stop)
    // Runs in a child process. The host header is the usual one for every way of connecting, so no
    // refusal can come from the host name.
    const visit = `const { port, search: path } = new URL(process.argv[1])
      const options = { ...JSON.parse(process.argv[2]), port, path: '/' + path, headers: { host: '127.0.0.1:' + port } }
      require('node:http').get(options, (answer) => answer.pipe(process.stdout))`
    // The working directory is set to the root because this user may have no right to enter the
    // current one.
    const nobody = { uid: 65_534, gid: 65_534, cwd: '/' }
    // Directly, from a second loopback address, and over IPv6 with a mapped IPv4 address: the
    // caller must be recognized as another user each time.
    for (const way of [
      { host: '127.0.0.1' },
      { host: '127.0.0.1', localAddress: '127.0.0.2' },
      { host: '::ffff:127.0.0.1' },
    ]) {
      const args = ['-e', visit, passingWebAddress(cloud.url), JSON.stringify(way)]
      const { stdout } = await promisify(execFile)(process.execPath, args, nobody)
      expect(stdout).toContain('location.replace')
      expect(stdout).not.toContain('localStorage')
    }
  },
)

test.skipIf(process.platform === 'win32')(
  'a folder that was copied with open modes is closed to other users',
  async () => {
    const dataDir = temporaryDirectory()
    chmodSync(dataDir, 0o755)
    await (await startLocalCloud({ dataDir })).stop()
    // The mask drops the bits for the kind of file and leaves the permissions.
    expect(statSync(dataDir).mode & 0o777).toBe(0o700)
  },
)

test('a start on the kept port writes nothing, and so works on a full disk', async () => {
  const dataDir = temporaryDirectory()
  // Answers the inode number of the state file. Had the second start put a new file in its place,
  // the number would normally differ.
  const startAndStop = async () => {
    await (await startLocalCloud({ dataDir })).stop()
    return statSync(join(dataDir, 'state.json')).ino
  }
  expect(await startAndStop()).toBe(await startAndStop())
})

test('a large upload flows to its route, and one that is too large is told so', async () => {
  const sizes: number[] = []
  const route = (path: string, maxBytes: number): Route => ({
    method: 'POST',
    path,
    open: true,
    streamed: true,
    async handle({ request, body, answer }) {
      // Notes the size of each piece as it arrives, so the test can tell a flowing body from one
      // that was gathered first.
      for await (const { length } of body(maxBytes)) sizes.push(length)
      await answer.json({ recorded: request.bytes.length })
    },
  })
  const cloud = await startLocalCloud({ routes: [route('/wide', 2 ** 30), route('/narrow', 100)] })
  onTestFinished(cloud.stop)
  const send = async (path: string, size: number) => {
    const response = await fetch(cloud.url + path, { method: 'POST', body: new Uint8Array(size) })
    return [response.status, await response.text()]
  }
  // The recorded length of 0 shows that a streamed body is not kept in the request as well.
  expect(await send('/wide', 65 * 2 ** 20)).toEqual([200, '{"recorded":0}'])
  expect(sizes.reduce((sum, size) => sum + size)).toBe(65 * 2 ** 20)
  // No piece reaches 1 MiB although 65 MiB were sent. Checked before the narrow route runs, since
  // that adds to the same list.
  expect(Math.max(...sizes)).toBeLessThan(2 ** 20)
  // Far more than the 100 bytes allowed, so the refusal comes with most of the upload outstanding,
  // and the sender must still be able to read it.
  expect(await send('/narrow', 2 ** 21)).toEqual([413, '{"error":{"message":"请求内容过大"},"message":"请求内容过大"}'])
})

test('models at addresses that may not be asked keep the cloud from nothing else', async () => {
  const model = { url: 'http://192.168.1.20/v1', model: 'own' }
  const models = { upstream: model, imageUpstream: model, speechUpstream: model, videoUpstream: model }
  // The check is that this start resolves at all with such an address for every kind of model.
  const cloud = await startLocalCloud({ ...models, filmUpstream: model })
  await cloud.stop()
})

test('a service worker that a stranger has left in a browser is replaced by one that removes itself, whatever its address', async () => {
  const cloud = await startLocalCloud()
  onTestFinished(cloud.stop)
  // The second path lies under the API, where a request without a token would otherwise be
  // refused.
  for (const path of ['/sw.js', '/api/user/sw.js']) {
    const answer = await fetch(cloud.url + path, { headers: { 'service-worker': 'script' } })
    expect([answer.status, answer.headers.get('content-type')]).toEqual([200, 'text/javascript'])
    expect(await answer.text()).toContain('registration.unregister()')
  }
})
