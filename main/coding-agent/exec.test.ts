import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { asRecord, parseJson } from '@shared/values'
import { waitUntil } from '@tests/waits'
import { describe, expect, test } from 'vitest'
import { runCodexExecProcess } from './exec'
import type { ManagedCodexImage } from './images'
import { stageManagedCodexArtifacts } from './job-files'
import { sayAnswer, writeFakeCodex } from './testing'

const TOKEN = 'agent-session-token'

function startRun(body: string, signal?: AbortSignal) {
  const folder = temporaryDirectory()
  const told: string[] = []
  const result = runCodexExecProcess({
    command: writeFakeCodex(body),
    cwd: folder,
    codexHome: folder,
    temporaryFolder: folder,
    outputLastMessagePath: join(folder, 'last-message.txt'),
    imagePaths: ['/job/inputs/input-01.png'],
    prompt: '第一集',
    apiToken: TOKEN,
    env: { ...process.env, PLOTVANE_MODEL_KEY: 'the-author-s-own-key' },
    signal,
    handlers: {
      onAgentStatus: (message) => told.push(message),
      onTextDelta: (delta) => told.push(`text:${delta}`),
      onReasoningDelta: (text) => told.push(`thought:${text}`),
    },
  })
  return { folder, told, result }
}

test('a turn is followed to its end, over a connection that was lost and found again', async () => {
  const { told, result } = startRun(`
    say({ type: 'thread.started', thread_id: 't1' })
    console.log('not an event')
    say({ type: 'error', message: 'Reconnecting... 1/5 (stream disconnected before completion)' })
    say({ type: 'item.completed', item: { type: 'reasoning', text: '想' } })
    say({ type: 'item.completed', item: { type: 'agent_message', text: '镜头\\u2028一' } })
    say({ type: 'turn.completed', usage: { input_tokens: 7, input_tokens_details: { cached_tokens: 2 } } })`)
  expect(await result).toEqual({
    finalText: '镜头\u2028一',
    threadId: 't1',
    usage: { promptTokens: 7, cachedInputTokens: 2, totalTokens: 7 },
  })
  expect(told).toEqual([
    'Codex 已建立任务，正在生成...',
    '上游流中断，Codex 正在自动恢复...',
    'thought:想',
    'text:镜头\u2028一',
    'Codex 已完成本阶段，正在校验输出...',
  ])
})

test('the agent gets the prompt, the images and its token, but none of the studio’s keys; its file holds the answer', async () => {
  const { told, result } = startRun(`
    require('node:fs').writeFileSync(lastMessage, JSON.stringify({ prompt, args, env: process.env }) + '\\n')
    say({ type: 'turn.completed' })`)
  const { finalText } = await result
  const { prompt, args, env } = asRecord(parseJson(finalText))
  expect(prompt).toBe('第一集')
  // The real agent would take a "-" that follows a bare "--image <path>" for one more image.
  expect(args).toEqual(expect.arrayContaining(['exec', '--strict-config', '--image=/job/inputs/input-01.png', '-']))
  expect(env).toMatchObject({ CODEX_API_KEY: TOKEN, OPENAI_API_KEY: '' })
  expect(finalText).not.toContain('the-author-s-own-key')
  expect(told.at(-1)).toBe(`text:${finalText}`)
})

test.each([
  [`say({ type: 'thread.started' })`, 'Codex 流未收到 turn.completed，拒绝把残缺输出记为成功。'],
  [`say({ type: 'turn.failed', error: { message: '额度不足' } })`, 'Codex 执行失败：额度不足'],
  [`${sayAnswer('写完')}; say({ type: 'error' })`, 'Codex 执行失败：Codex error'],
  [`${sayAnswer('写完')}; process.exitCode = 3`, 'Codex 进程异常退出（code=3, signal=none）：无错误详情'],
  [`say({ type: 'turn.completed' })`, 'Codex 已结束，但没有返回可见的最终文本。'],
  [`console.error('Bearer', process.env.CODEX_API_KEY)`, '拒绝把残缺输出记为成功。 Bearer [REDACTED]'],
])('what is no whole answer fails: %s', async (body, message) => {
  const error = await startRun(body).result.catch((reason: Error) => reason.message)
  expect(error).toContain(message)
  expect(error).not.toContain(TOKEN)
})

test('a cancelled run ends with all that the agent started, however stubborn that is', async () => {
  const stop = new AbortController()
  const { folder, result } = startRun(
    `const stubborn = "process.on('SIGTERM', () => {}); require('fs').writeFileSync('pid', String(process.pid)); setInterval(() => {}, 1000)"
    require('node:child_process').spawn(process.execPath, ['-e', stubborn], { stdio: 'ignore' })
    ${sayAnswer('写完')}
    setInterval(() => {}, 1000)`,
    stop.signal,
  )
  const pid = await waitUntil(
    () => existsSync(join(folder, 'pid')) && Number(readFileSync(join(folder, 'pid'), 'utf8')),
  )
  stop.abort(new Error('作者停止'))
  await expect(result).rejects.toThrow('作者停止')
  const hasEnded = () => {
    try {
      // In a container nobody may collect an orphan that has ended.
      return /^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'))
    } catch {
      return true
    }
  }
  await waitUntil(hasEnded)
})

describe('the images of a run', () => {
  const png = Buffer.from('89504e470d0a1a0a', 'hex')
  const image = (bytes: Uint8Array, mimeType: ManagedCodexImage['mimeType'] = 'image/png') => ({ bytes, mimeType })
  const large = (size: number) => image(Buffer.concat([png], size))
  const MB = 2 ** 20

  test.each([
    [Array.from({ length: 11 }, () => image(png)), 'MANAGED_CODEX_TOO_MANY_IMAGES'],
    [[image(png), image(Buffer.alloc(0))], 'MANAGED_CODEX_IMAGE_EMPTY'],
    [[large(30 * MB + 1)], 'MANAGED_CODEX_IMAGE_TOO_LARGE'],
    [[...Array.from({ length: 4 }, () => large(25 * MB)), image(png)], 'MANAGED_CODEX_IMAGES_TOO_LARGE'],
    [[image(Buffer.from('ffd8ff', 'hex'))], 'MANAGED_CODEX_IMAGE_SIGNATURE_INVALID'],
  ])('are refused before one is written (%#)', async (images, code) => {
    const folder = temporaryDirectory()
    await expect(stageManagedCodexArtifacts(folder, images)).rejects.toThrow(code)
    expect(existsSync(join(folder, 'inputs'))).toBe(false)
  })

  test('are numbered in their order; a schema that is too long is refused', async () => {
    const folder = temporaryDirectory()
    const images = [image(Buffer.from('ffd8ff00', 'hex'), 'image/jpeg'), image(png)]
    const { imagePaths } = await stageManagedCodexArtifacts(folder, images, { type: 'object' })
    expect(imagePaths).toEqual(['input-01.jpg', 'input-02.png'].map((name) => join(folder, 'inputs', name)))
    expect(readFileSync(imagePaths[1]!)).toEqual(png)
    const schema = { description: '长'.repeat(100_000) }
    await expect(stageManagedCodexArtifacts(temporaryDirectory(), [], schema)).rejects.toThrow('SCHEMA_TOO_LARGE')
  })
})
