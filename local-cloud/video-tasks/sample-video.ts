// What the local cloud films without a video model: a slow pan over the first picture of the order, sealed as a sample.
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findFfmpegTools, runFfmpeg } from '@main/support/ffmpeg'
import { createGate } from '@shared/async/gate'
import { drawView, picture, seal } from '../images/landscape'
import { frameSize } from './frame-size'
import type { Filmer, ReadReference, VideoTask } from './task'

const VIDEOS_AT_ONCE = 2
const TIMEOUT_MS = 180_000
const FRAMES_PER_SECOND = 24
/** How much wider the picture is than what is seen of it. */
const PAN = 1.2

async function renderSvg(width: number, height: number, content: string): Promise<Buffer> {
  // Loaded on first use: it is heavy, and most runs film nothing.
  const { default: sharp } = await import('sharp')
  return sharp(Buffer.from(picture(width, height, content)))
    .png()
    .toBuffer()
}

/** The picture, where there is one that can be read. */
async function drawScene(width: number, height: number, seed: string, given?: Buffer): Promise<Buffer> {
  const { default: sharp } = await import('sharp')
  const drawOwn = () => renderSvg(width, height, drawView(width, height, seed))
  if (!given) return drawOwn()
  return sharp(given).resize(width, height, { fit: 'cover' }).png().toBuffer().catch(drawOwn)
}

/** Waves, where sound was ordered. */
const SOUND = ['-f', 'lavfi', '-i', 'anoisesrc=color=brown:amplitude=0.25,tremolo=f=0.2:d=0.8']

async function filmSample({ id, duration, generateAudio, ...order }: VideoTask, given?: Buffer): Promise<Buffer> {
  const { ffmpeg } = await findFfmpegTools(process.env)
  const { width, height } = frameSize(order)
  const folder = await mkdtemp(join(tmpdir(), 'plotvane-film-'))
  try {
    await writeFile(join(folder, 'scene.png'), await drawScene(Math.round(width * PAN), height, id, given))
    await writeFile(join(folder, 'seal.png'), await renderSvg(width, height, seal(width, height)))
    const filter = [
      `[0]loop=-1:1,fps=${FRAMES_PER_SECOND},crop=${width}:${height}:x='(iw-ow)*t/${duration}':y=0[scene]`,
      '[scene][1]overlay,format=yuv420p[film]',
    ].join(';')
    const args = [
      ...['-v', 'error', '-i', 'scene.png', '-i', 'seal.png', ...(generateAudio ? SOUND : [])],
      ...['-filter_complex', filter, '-map', '[film]', ...(generateAudio ? ['-map', '2:a'] : [])],
      ...['-t', String(duration), '-movflags', '+faststart', 'film.mp4'],
    ]
    await runFfmpeg(ffmpeg, args, { cwd: folder, timeoutMs: TIMEOUT_MS, timeoutMessage: 'ffmpeg 处理超时' })
    return await readFile(join(folder, 'film.mp4'))
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

export function createSampleFilmer(readReference: ReadReference): Filmer {
  const gate = createGate(VIDEOS_AT_ONCE)
  return {
    name: '示例',
    async film(task, _keepJob, signal) {
      const picture = task.references.find(({ kind }) => kind === 'image')
      const bytes = picture && (await readReference(picture.url))
      return gate.run(() => filmSample(task, bytes), signal)
    },
  }
}
