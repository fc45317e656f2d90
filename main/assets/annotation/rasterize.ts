// Draws marks over a picture. ffmpeg does the work, in a folder of its own.
import { execFile } from 'node:child_process'
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { assertNativeImageEncodedInputSize, DECODING } from '@main/asset-files/image-checks'
import { type FfmpegTools, onlyAs, runFfmpeg } from '@main/support/ffmpeg'
import { createGate } from '@shared/async/gate'
import { asList, asRecord, asText, parseJson } from '@shared/values'
import sharp from 'sharp'
import { buildFilterAnnotationGraph } from './filter-graph'
import { buildAnnotationSvg } from './svg'

const RENDER_SLOTS = 2
const MAX_WAITING = 8
const MAX_ANNOTATED_PNG_BYTES = 50 * 1024 * 1024
const SOURCE_EXTENSIONS = ['png', 'jpg', 'webp', 'gif', 'bmp', 'avif']
const IMAGE_DEMUXERS = ['png_pipe', 'jpeg_pipe', 'image2', 'webp_pipe', 'gif', 'bmp_pipe', 'mov']
const PNG_START = Buffer.from('89504e470d0a1a0a', 'hex')
const PNG_END = Buffer.from('0000000049454e44ae426082', 'hex')
const TOOL_RUN = { windowsHide: true, timeout: 15_000, killSignal: 'SIGKILL' } as const

const BLOCKING_MAP_BACKGROUND: Ground = {
  width: 1280,
  height: 1280,
  input: ['-f', 'lavfi', '-i', 'color=c=0x0f172a:s=1280x1280,format=rgb24'],
}

interface RasterizeOptions extends FfmpegTools {
  timeoutMs?: number
  /** How wide the author saw the picture while marking it. */
  shownWidth?: number
  /** By default SVG, where this ffmpeg reads it. */
  renderer?: 'svg' | 'filters'
}

interface Ground {
  width: number
  height: number
  input: string[]
}

const run = promisify(execFile)
const slots = createGate(RENDER_SLOTS)
const svgSupport = new Map<string, boolean>()
let admitted = 0

async function inRenderSlot<T>(render: () => Promise<T>): Promise<T> {
  if (admitted >= RENDER_SLOTS + MAX_WAITING) throw new Error('标注图片任务队列已满，请稍后重试')
  admitted++
  return slots.run(render).finally(() => admitted--)
}

function decodeImageDataUrl(dataUrl: string): { bytes: Buffer; extension: string } {
  const text = dataUrl.trim()
  const [head, subtype] = /^data:image\/([a-z0-9.+-]+);base64,/i.exec(text) ?? []
  if (!head || !subtype) throw new Error('原图数据格式无效，无法保存标注图片')
  const extension = subtype.toLowerCase().replace(/^jpeg$/, 'jpg')
  if (!SOURCE_EXTENSIONS.includes(extension)) throw new Error(`暂不支持标注 ${subtype.toUpperCase()} 图片`)
  const bytes = Buffer.from(text.slice(head.length), 'base64')
  if (!bytes.length) throw new Error('原图数据为空，无法保存标注图片')
  return { bytes, extension }
}

async function probeImageSize(file: string, ffprobe: string) {
  const query = ['-select_streams', 'v:0', '-show_entries', 'stream=width,height:format=format_name', '-of', 'json']
  const args = ['-v', 'error', ...onlyAs(IMAGE_DEMUXERS), ...query, file]
  const output = await run(ffprobe, args, { ...TOOL_RUN, maxBuffer: 8192 }).catch(() => undefined)
  const { streams, format } = asRecord(parseJson(output?.stdout))
  const { width, height } = asRecord(asList(streams)[0])
  const [demuxer = ''] = asText(asRecord(format).format_name).split(',')
  const isLength = (value: unknown): value is number => Number.isInteger(value) && Number(value) > 0
  if (!IMAGE_DEMUXERS.includes(demuxer) || !isLength(width) || !isLength(height))
    throw new Error('无法读取站位图底图尺寸，请选择有效图片')
  if (width * height > DECODING.limitInputPixels) throw new Error('图片尺寸超过标注处理上限')
  return { width, height, demuxer }
}

async function isTurned(bytes: Buffer): Promise<boolean> {
  const metadata = await sharp(bytes, DECODING)
    .metadata()
    .catch(() => undefined)
  return (metadata?.orientation ?? 1) > 1
}

/** Carries no orientation tag any more. */
const uprightPng = (bytes: Buffer) =>
  sharp(bytes, DECODING)
    .autoOrient()
    .png()
    .toBuffer()
    .catch(() => undefined)

async function writeSource(source: string, folder: string, ffprobe: string): Promise<Ground> {
  const { bytes, extension } = decodeImageDataUrl(source)
  const file = join(folder, `source.${extension}`)
  await writeFile(file, bytes)
  const probe = probeImageSize(file, ffprobe)
  const probed = await probe.catch(() => undefined)
  // ffmpeg 5 finds no picture in the AVIF files of a common encoder. And marks are placed on a photograph as it is
  // shown, turned by its orientation tag, of which ffprobe tells nothing.
  const needsConversion = probed ? await isTurned(bytes) : extension === 'avif'
  const png = needsConversion && (await uprightPng(bytes))
  if (png) return writeSource(`data:image/png;base64,${png.toString('base64')}`, folder, ffprobe)
  const { demuxer, ...size } = await probe
  return { ...size, input: [...onlyAs([demuxer]), '-i', file] }
}

async function supportsSvgDecoder(ffmpeg: string): Promise<boolean> {
  if (!svgSupport.has(ffmpeg)) {
    const listing = await run(ffmpeg, ['-hide_banner', '-decoders'], TOOL_RUN).catch(() => undefined)
    if (listing) svgSupport.set(ffmpeg, /\blibrsvg\b/.test(listing.stdout))
  }
  return svgSupport.get(ffmpeg) ?? false
}

/** The filter draws with one font, and the system's usual one has no Chinese. */
async function chineseFontFile(): Promise<string | undefined> {
  if (process.platform === 'win32') return `${process.env.WINDIR ?? 'C:\\Windows'}/Fonts/msyh.ttc`.replaceAll('\\', '/')
  const match = await run('fc-match', ['-f', '%{file}', 'sans-serif:lang=zh-cn:charset=4e2d'], TOOL_RUN).catch(
    () => undefined,
  )
  return match?.stdout.trim() || undefined
}

async function writeSvg({ width, height }: Ground, marks: readonly unknown[], folder: string, shownWidth?: number) {
  const file = join(folder, 'annotations.svg')
  await writeFile(file, buildAnnotationSvg(width, height, marks, shownWidth))
  return ['-i', file, '-filter_complex', '[0:v][1:v]overlay=0:0:format=auto']
}

async function writeFilters({ width, height }: Ground, marks: readonly unknown[], folder: string, shownWidth?: number) {
  const fontFile = await chineseFontFile()
  const { graph, textFiles } = buildFilterAnnotationGraph(width, height, marks, { fontFile, shownWidth })
  for (const { name, text } of textFiles) await writeFile(join(folder, name), text)
  await writeFile(join(folder, 'filtergraph.txt'), graph)
  return ['-filter_script:v', 'filtergraph.txt']
}

async function readOutput(file: string): Promise<Buffer> {
  const size = (await stat(file).catch(() => undefined))?.size
  if (!size) throw new Error('标注图片输出为空')
  if (size > MAX_ANNOTATED_PNG_BYTES) throw new Error('标注图片输出超过安全处理上限')
  const bytes = await readFile(file)
  if (bytes.length !== size) throw new Error('标注图片输出不完整')
  const isWhole =
    bytes.subarray(0, PNG_START.length).equals(PNG_START) && bytes.subarray(-PNG_END.length).equals(PNG_END)
  if (!isWhole) throw new Error('标注图片输出无效')
  return bytes
}

/** Answers a PNG. Without a source the marks stand on the dark ground of a blocking map. */
export async function rasterizeAnnotatedImageBytes(
  source: string | undefined,
  marks: readonly unknown[],
  options: RasterizeOptions,
): Promise<Buffer> {
  const { ffmpeg, ffprobe, timeoutMs, renderer, shownWidth } = options
  if (source !== undefined) assertNativeImageEncodedInputSize(source)
  return inRenderSlot(async () => {
    const folder = await mkdtemp(join(tmpdir(), 'plotvane-annotated-'))
    try {
      const ground = source ? await writeSource(source, folder, ffprobe) : BLOCKING_MAP_BACKGROUND
      const asSvg = renderer ? renderer === 'svg' : await supportsSvgDecoder(ffmpeg)
      const overlay = await (asSvg ? writeSvg : writeFilters)(ground, marks, folder, shownWidth)
      const file = join(folder, 'output.png')
      const output = ['-frames:v', '1', '-fs', String(MAX_ANNOTATED_PNG_BYTES + 1), '-f', 'image2', file]
      const args = ['-y', '-v', 'error', ...ground.input, ...overlay, ...output]
      await runFfmpeg(ffmpeg, args, { cwd: folder, timeoutMs, timeoutMessage: '标注图片合成超时' })
      return await readOutput(file)
    } finally {
      await rm(folder, { recursive: true, force: true }).catch(() => {})
    }
  })
}
