import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryDirectory } from './testing'
import { assertVideoContainer, assertVideoStream } from './video-checks'

const startingWith = (head: string, length = 200) =>
  Buffer.concat([Buffer.from(head, 'latin1'), Buffer.alloc(length)]).subarray(0, length)

test.each([
  ['an MP4 file', startingWith('\0\0\0 ftypisom'), 'video/mp4', undefined],
  ['a file of unnamed type', startingWith('\x1a\x45\xdf\xa3'), 'application/octet-stream; x', undefined],
  ['an AVI file', startingWith('RIFF1234AVI '), undefined, undefined],
  ['a short transport stream', startingWith('G', 100), undefined, undefined],
  ['half a transport stream', startingWith('G'), undefined, '不是可识别的视频容器'],
  ['a sound', startingWith('RIFF1234WAVE'), 'application/octet-stream', '即梦返回了音频文件而不是视频'],
  ['what says it is a sound', startingWith('\0\0\0 ftypM4A '), 'audio/mp4', '音频而不是视频 (audio/mp4)'],
  ['a page', startingWith('<html>'), 'text/html; charset=utf-8', '文件类型不是视频 (text/html)'],
  ['eleven bytes', startingWith('\0\0\0 ftypisom', 11), 'video/mp4', '为空或不完整'],
])('%s', (_what, bytes, type, refusal) => {
  const check = () => assertVideoContainer(bytes, type)
  if (refusal) expect(check).toThrow(refusal)
  else expect(check).not.toThrow()
})

test('a video needs pictures, unless nothing here can look for them', async () => {
  const file = join(temporaryDirectory(), 'sound.mp4')
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'anullsrc', '-t', '0.1', '-c:a', 'aac', file])
  await expect(assertVideoStream(file)).rejects.toThrow('即梦返回文件不包含视频流')
  const cutOff = join(temporaryDirectory(), 'ffprobe')
  writeFileSync(cutOff, '#!/bin/sh\nkill -9 $$', { mode: 0o755 })
  for (const ffprobe of ['/nowhere/ffprobe', cutOff])
    await expect(assertVideoStream(file, ffprobe)).resolves.toBeUndefined()
  writeFileSync(file, 'no video at all')
  await expect(assertVideoStream(file)).rejects.toThrow(/^FFprobe 无法验证即梦视频: .+/)
})
