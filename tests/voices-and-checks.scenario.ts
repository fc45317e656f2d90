import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { aPicture, ONE_OF_EACH, pngDataUrl } from '@main/assets/testing'
import { aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { SILENT_MP3 } from './harness/assets'

const CHARACTER = { projectId: 'p1', characterId: 'character' }

async function storedCharacter(studio: Studio) {
  const answer = await studio.call('loadWorkspaceWithBodies', undefined)
  if (!answer.success) throw new Error(answer.error)
  return answer.payload.workspaces.p1!.characters[0]!
}

async function upload(studio: Studio, name: string, content: Buffer | string) {
  const path = join(studio.userDataDir, name)
  await writeFile(path, content)
  return studio.chooseFiles([path], () => studio.call('uploadCharacterVoice', CHARACTER))
}

test('voices and verdicts outlive a crash; pictures are drawn on with ffmpeg', async () => {
  const studio = await openStudio({ workspace: aPayload(ONE_OF_EACH) })
  const { cloud } = studio

  // The upload comes while the cloud is still speaking.
  const speaking = cloud.fault({ path: '/api/desktop/audio/generate', stall: 'answer' })
  const generated = studio.call('generateCharacterVoice', { ...CHARACTER, sampleText: '这么晚过江' })
  await expect.poll(() => cloud.requestsTo('/api/desktop/audio/generate')).toHaveLength(1)
  expect(await upload(studio, '林晚.mp3', SILENT_MP3)).toMatchObject({ success: true })
  speaking.release()
  expect(await generated).toMatchObject({
    generatedVoiceReference: { sampleText: '这么晚过江。', modelLabel: '角色声音（示例）' },
  })
  expect(await upload(studio, '台词.mp3', '这只是一份改了名字的文本')).toMatchObject({
    error: '角色声音文件头无效，仅允许 WAV、MP3、OGG、M4A 或 AAC',
  })

  for (const colour of ['red', 'green', 'blue']) {
    await studio.call('saveCharacterAssetImage', { ...CHARACTER, dataUrl: pngDataUrl(await aPicture(colour)) })
  }
  cloud.queueAssetVerdict({ status: 'ACTIVE' }, { status: 'FAILED', errorMessage: '疑似真人' }, { status: 'ACTIVE' })
  expect(await studio.call('validateAllCharacterAssets', { projectId: 'p1' })).toMatchObject({
    totalImages: 3,
    errors: [],
  })

  await studio.killHost()
  await studio.start()
  const { voiceReference, voiceReferenceHistory, characterImages, assetCompliance } = await storedCharacter(studio)
  const voices = [voiceReference!, ...voiceReferenceHistory]
  expect(voices.map(({ source }) => source)).toEqual(['uploaded', 'generated'])
  for (const { id } of voices) {
    const read = await studio.call('readCharacterVoice', { ...CHARACTER, voiceId: id })
    const seconds = await studio.page.evaluate(
      `new Promise((resolve, reject) => Object.assign(new Audio('${read.success && read.dataUrl}'), {
        oncanplay: ({ target }) => resolve(target.duration), onerror: reject }))`,
    )
    expect(seconds).toBeGreaterThan(1)
  }
  expect(characterImages.map((image) => assetCompliance[image])).toMatchObject([
    { status: 'active' },
    { status: 'failed', errorMessage: '疑似真人' },
    { status: 'active' },
  ])

  // The author named a text file; the voice takes its own extension.
  const download = studio.call('saveCharacterVoice', { ...CHARACTER, voiceId: voiceReference!.id })
  expect(await studio.choosePath(join(studio.userDataDir, '林晚.txt'))).toMatch(/林晚-当前音色\.mp3$/)
  expect(await download).toMatchObject({ filePath: join(studio.userDataDir, '林晚.txt.mp3') })
  expect(await readFile(join(studio.userDataDir, '林晚.txt.mp3'))).toEqual(SILENT_MP3)

  const text = '站位坐标：林岚（0.30，0.45，朝右）、周叔（0.7，0.5，朝左）\n家具坐标：桌子（0.4，0.4，0.6，0.6）'
  expect(await studio.call('renderBlockingMapImage', { text, sceneName: '客栈/大堂' })).toMatchObject({
    fileName: expect.stringMatching(/^站位图-客栈_大堂-[0-9a-f]{16}\.png$/),
  })
  const annotations = [{ tool: 'text' as const, points: [{ x: 0.1, y: 0.5 }], color: '#ffffff', text: '改这里' }]
  // The studio gives a tool some seconds, and a busy machine may need more.
  await expect
    .poll(() => studio.call('renderAnnotatedAssetImage', { source: characterImages[0]!, annotations }))
    .toMatchObject({ success: true })
  expect(
    await studio.call('renderAnnotatedAssetImage', { source: 'assets/../workspace.db', annotations }),
  ).toMatchObject({ success: false })
})
