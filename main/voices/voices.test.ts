import { once } from 'node:events'
import { readdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { createMemoryDialogs } from '@desktop/memory/memory-desktop'
import { startSignedIn } from '@main/cloud/testing'
import { createOpenOrders } from '@main/support/open-orders'
import { openDatabase } from '@main/support/sqlite'
import { openSeededWorkspace } from '@main/workspace/testing'
import { DEFAULT_VOICE_SAMPLE } from '@shared/characters/voice-profile'
import { aPayload } from '@shared/testing/builders'
import { expect, onTestFinished, test, vi } from 'vitest'
import { assertAudioBytes, wavDurationSeconds } from './audio'
import { startVoices } from './channels'
import { buildManagedCharacterVoicePrompt, trimVoiceSample } from './prompt'

const OWNER = { projectId: 'p1', characterId: 'c1' }
const LINE = { ...OWNER, sampleText: '这么晚过江', voiceDescription: '低而稳' }
const audio = (head: string) => Buffer.from(head.padEnd(32, '\0'), 'latin1')

async function start(options?: Parameters<typeof startSignedIn>[0]) {
  const { cloud, client } = await startSignedIn(options)
  const { store, channels, load, dataDirectory } = await openSeededWorkspace(
    aPayload({ characters: [{ id: 'c1', name: '林晚' }] }),
  )
  const dialogs = createMemoryDialogs()
  const orders = createOpenOrders(join(dataDirectory, 'orders.json'))
  startVoices({ channels, dialogs, workspace: store, cloud: client, orders })
  return {
    cloud,
    store,
    load,
    channels,
    invoke: channels.invoke,
    files: () => readdirSync(join(dataDirectory, 'assets/projects/p1/characters/c1/voices')),
    async upload(name: string, bytes: Buffer) {
      writeFileSync(join(dataDirectory, name), bytes)
      vi.spyOn(dialogs, 'openFiles').mockResolvedValueOnce([join(dataDirectory, name)])
      const answer = await channels.invoke('uploadCharacterVoice', OWNER)
      if (!answer.success) throw new Error(answer.error)
      return answer.uploadedVoiceReference
    },
  }
}

test.each([
  ['OggS', 'opus', 'ogg'],
  ['\xff\xf1', 'aac', 'aac'],
  ['\xff\xf1', '', 'mp3'],
  ['\0\0\0\x18ftyp', 'wav', 'm4a'],
])('the bytes %j under .%s are %s', (head, named, extension) => {
  expect(assertAudioBytes(audio(head), named)).toBe(extension)
})

test('a WAV is as long as the bytes that it holds, behind chunks of any size', () => {
  const format = 'fmt \x10\0\0\0\x01\0\x01\0\0\0\0\0\x64\0\0\0\0\0\0\0'
  const wav = Buffer.from(`RIFF\0\0\0\0WAVE${format}LIST\x01\0\0\0x\0data\xff\xff\xff\xff${'s'.repeat(150)}`, 'latin1')
  expect(wavDurationSeconds(wav)).toBe(1.5)
})

test.each([
  ['，，你好，', '你好。'],
  ['我不知道…', '我不知道…'],
  ['走吧⋯⋯', '走吧⋯⋯'],
  ['！？', DEFAULT_VOICE_SAMPLE],
  ['😀'.repeat(30), `${'😀'.repeat(20)}。`],
])('the line %s is spoken as %s', (text, line) => expect(trimVoiceSample(text)).toBe(line))

test('a voice is not made after a role that nobody has written', () => {
  const promptOf = (role: string) => buildManagedCharacterVoicePrompt('林晚', role, '烟嗓', '走吧').prompt
  expect(['待确认角色', '账房'].map((role) => promptOf(role).match(/遵循）：(.*)。/)?.[1])).toEqual([
    '烟嗓',
    '账房；烟嗓',
  ])
})

test('a voice that was paid for waits for a locked database', async () => {
  const { store, invoke, files } = await start()
  const db = await store.ensureWorkspaceDb()
  const other = openDatabase(db.name)
  onTestFinished(() => void other.close())
  db.pragma('busy_timeout = 0')
  const save = store.assets.saveBufferToAsset
  vi.spyOn(store.assets, 'saveBufferToAsset').mockImplementationOnce(async (...args) => {
    const path = await save(...args)
    other.exec('BEGIN IMMEDIATE')
    setImmediate(() => other.exec('COMMIT'))
    return path
  })
  expect(await invoke('generateCharacterVoice', LINE)).toMatchObject({ success: true })
  expect(files()).toHaveLength(1)
})

test('a voice that is being made is not ordered again by a page that was loaded anew', async () => {
  const { cloud, invoke, files } = await start()
  const finish = cloud.speech.hold()
  const [before, after] = [invoke('generateCharacterVoice', LINE), invoke('generateCharacterVoice', LINE)]
  const other = invoke('generateCharacterVoice', { ...LINE, sampleText: '船家' })
  await expect.poll(() => cloud.speech.billed).toBe(2)
  finish()
  expect(await after).toEqual(await before)
  expect(await other).toMatchObject({ success: true })
  expect([cloud.speech.billed, files().length]).toEqual([2, 2])
})

test('a voice reaches a page that was opened while it was made', async () => {
  const { channels, load, invoke } = await start()
  await load('reloaded')
  const made = await invoke('generateCharacterVoice', LINE)
  const [patch] = channels.events('onWorkspacePatch')
  expect(patch?.changes).toMatchObject([{ payload: { voiceReference: made.success && made.voiceReference } }])
})

test('no voice is lost or stored twice, and a file goes with its voice', async () => {
  const { invoke, upload, files } = await start()
  const first = await upload('甲.mp3', audio('ID3a'))
  const second = await upload('乙.mp3', audio('ID3b'))
  expect(await upload('甲的副本.mp3', audio('ID3a'))).toEqual(first)
  expect(files()).toHaveLength(2)
  expect(await invoke('restoreCharacterVoice', { ...OWNER, voiceId: second.id })).toMatchObject({
    voiceReference: second,
    voiceReferenceHistory: [first],
  })
  expect(await invoke('deleteCharacterVoice', { ...OWNER, voiceId: second.id })).toMatchObject({
    voiceReference: null,
    voiceReferenceHistory: [first],
  })
  expect(files()).toEqual([`${first.id}.mp3`])
  expect(await invoke('readCharacterVoice', { ...OWNER, voiceId: second.id })).toMatchObject({
    error: '角色声音不存在或不属于当前角色',
  })
})

test('a row that cannot be written leaves no file behind', async () => {
  const { invoke, store, files } = await start()
  const db = await store.ensureWorkspaceDb()
  db.exec('CREATE TRIGGER frozen BEFORE UPDATE ON characters BEGIN SELECT RAISE(IGNORE); END')
  expect(await invoke('generateCharacterVoice', LINE)).toMatchObject({
    error: '角色尚未写入工作区，请先保存角色后重试',
  })
  expect(files()).toEqual([])
})

test('what the gateway refuses, or answers amiss, is told', async () => {
  const { cloud, invoke } = await start()
  for (const [answer, error] of [
    [{ status: 200, body: { code: 1001, message: '额度不足' } }, '额度不足'],
    [{ status: 500, body: 'Bad gateway' }, '火山角色声音服务返回了无法解析的响应'],
    [{ status: 200, body: { code: 1001, url: 'http://127.0.0.1/a.wav' } }, '火山角色声音返回了不安全的音频地址'],
    [{ status: 200, body: { code: 0 } }, '火山角色声音模型没有返回音频数据'],
    [{ close: 'in-body' }, '网络连接失败或中断，请检查网络后重试。（terminated）'],
  ] as const) {
    cloud.fault({ path: '/api/desktop/audio/generate', ...answer })
    expect(await invoke('generateCharacterVoice', LINE)).toMatchObject({ success: false, error })
  }
})

test('a speech model gets the quoted line to say, the rest as instructions, and may answer in another format', async () => {
  const asked: unknown[] = []
  const server = createServer(async (request, response) => {
    asked.push([request.url, request.headers.authorization, await json(request)])
    response.end(audio('ID3'))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close().closeAllConnections())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const { invoke } = await start({ speechUpstream: { url, key: 'secret', model: 'tts' } })

  expect(await invoke('generateCharacterVoice', LINE)).toMatchObject({
    voiceReference: {
      modelLabel: '角色声音（tts）',
      mimeType: 'audio/mpeg',
      audioPath: expect.stringMatching(/\.mp3$/),
    },
  })
  const body = {
    model: 'tts',
    input: '这么晚过江。',
    instructions: expect.stringContaining('低而稳'),
    response_format: 'wav',
  }
  expect(asked).toMatchObject([['/v1/audio/speech', 'Bearer secret', body]])
})
