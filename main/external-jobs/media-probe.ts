import { execFile } from 'node:child_process'
import { open, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { isCanvasDevelopmentMode, resolveVqCanvasRoot, thisMachine } from '@main/canvas/component/layout'
import { hasJudged } from '@main/support/video-checks'
import { retry } from '@shared/async/retry'
import { asList, asRecord, asText, isRecord, parseJson, recordList, type UnknownRecord } from '@shared/values'
import { validatePinnedComponentManifests } from './component-release'
import { streamingSha256 } from './file-workers'

/** Empty until there is an installer: no program passes then. */
const PINNED_TIDEWREN_FFPROBE_SHA256 = ''
const PROBE_TIMEOUT_MS = 30_000
const MAX_PROBE_OUTPUT_BYTES = 1024 * 1024
const PROBED_ENTRIES = 'format=format_name,duration:stream=codec_name,codec_type,width,height,duration'

const BRAND_BYTES = 1024
const SMALLEST_BRAND_BOX = 16

const CONTAINER_TYPES: [string, string][] = [
  ['mp4', 'video/mp4'],
  ['mov', 'video/mp4'],
  ['webm', 'video/webm'],
  ['png', 'image/png'],
  ['jpeg', 'image/jpeg'],
  ['jpg', 'image/jpeg'],
  ['webp', 'image/webp'],
  ['gif', 'image/gif'],
  ['wav', 'audio/wav'],
  ['mp3', 'audio/mpeg'],
]
/** Containers that hold pictures or sound alone as well. */
const SOUND_TYPES: [string, string][] = [
  ['flac', 'audio/flac'],
  ['ogg', 'audio/ogg'],
  ['mp4', 'audio/mp4'],
  ['mov', 'audio/mp4'],
  ['webm', 'audio/webm'],
]

/**
 * The ffprobe of the canvas component. An installed studio takes none but the one that was released with it; one that
 * runs from its sources takes what `npm start` has put there.
 */
export async function resolveBundledFfprobePath(env = process.env, machine = thisMachine()): Promise<string> {
  const root = resolveVqCanvasRoot(env, machine)
  const isDevelopment = isCanvasDevelopmentMode(machine)

  async function isReleased(path: string): Promise<boolean> {
    await validatePinnedComponentManifests(root)
    return (await streamingSha256(path)) === PINNED_TIDEWREN_FFPROBE_SHA256
  }
  for (const folder of ['backend/bin', 'bin']) {
    const path = join(root, folder, isDevelopment ? 'ffprobe' : 'ffprobe.exe')
    try {
      if ((await stat(path)).isFile() && (isDevelopment || (await isReleased(path)))) return path
    } catch {
      // The next one may do.
    }
  }
  throw new Error('Bundled ffprobe is missing from the pinned canvas runtime')
}

interface ProbeOptions {
  ffprobePath?: string
  timeoutMs?: number
}

/** What ffprobe prints of the file. */
export async function probeMediaWithFfprobe(path: string, options: ProbeOptions = {}): Promise<UnknownRecord> {
  const { ffprobePath = await resolveBundledFfprobePath(), timeoutMs: timeout = PROBE_TIMEOUT_MS } = options
  const args = ['-v', 'error', '-show_entries', PROBED_ENTRIES, '-of', 'json', path]
  const limits = { timeout, maxBuffer: MAX_PROBE_OUTPUT_BYTES, windowsHide: true }
  const probe = () => promisify(execFile)(ffprobePath, args, limits)
  // The file may have been paid for, and one that was never judged is no bad one.
  const { stdout } = await retry(probe, { pauses: [1000, 5000], isPassing: (error) => !hasJudged(error) })
  const report = parseJson(stdout)
  if (!isRecord(report)) throw new Error('ffprobe returned invalid JSON')
  return report
}

const formatName = (probe: unknown) => asText(asRecord(asRecord(probe).format).format_name).toLowerCase()
const streamsOf = (probe: unknown) => recordList(asRecord(probe).streams)
const isShown = ({ codec_type: type }: UnknownRecord) => type === 'image' || type === 'video'

/** A picture has no duration. */
function isStillImageProbe(probe: unknown): boolean {
  const streams = streamsOf(probe)
  const format = formatName(probe)
  return streams.length === 1 && streams[0]!.codec_type === 'video' && (format === 'image2' || format.endsWith('_pipe'))
}

/** Fails unless ffprobe has recognised media that can be shown or played. */
export function validateProbeResult(probe: unknown, isAvif: boolean): void {
  const { format, streams } = asRecord(probe)
  if (!formatName(probe).trim()) throw new Error('ffprobe did not identify a valid container format')
  if (!asList(streams).length) throw new Error('ffprobe did not identify media streams')
  const needsDuration = !isAvif && !isStillImageProbe(probe)

  for (const stream of asList(streams)) {
    if (!isRecord(stream) || !asText(stream.codec_name).trim() || !asText(stream.codec_type).trim()) {
      throw new Error('ffprobe returned an invalid media stream')
    }
    if (isShown(stream) && !(Number(stream.width) > 0 && Number(stream.height) > 0)) {
      throw new Error('ffprobe returned invalid image or video dimensions')
    }
    const isTimed = stream.codec_type === 'audio' || (stream.codec_type === 'video' && needsDuration)
    if (isTimed && ![stream.duration, asRecord(format).duration].some((duration) => Number(duration) > 0)) {
      throw new Error('ffprobe returned an invalid media duration')
    }
  }
}

/** Whether the file is a still AVIF picture, which ffprobe takes for a video. */
export async function hasAvifFileBrand(path: string, probe: unknown): Promise<boolean> {
  const streams = asList(asRecord(probe).streams)
  const [stream] = streamsOf(probe)
  const mayBeAvif = /(?:^|,)(?:avif|mov|mp4)(?:,|$)/.test(formatName(probe))
  if (!mayBeAvif || streams.length !== 1 || stream?.codec_name !== 'av1' || !isShown(stream)) return false

  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(BRAND_BYTES), 0, BRAND_BYTES, 0)
    const text = (from: number) => buffer.toString('latin1', from, from + 4)
    if (bytesRead < SMALLEST_BRAND_BOX || text(4) !== 'ftyp') return false
    const size = buffer.readUInt32BE(0)
    if (size < SMALLEST_BRAND_BOX || size > bytesRead || size % 4) return false
    const brands = [text(8)]
    for (let place = SMALLEST_BRAND_BOX; place < size; place += 4) brands.push(text(place))
    return brands.includes('avif') && !brands.includes('avis')
  } finally {
    await file.close()
  }
}

export function mimeFromProbe(probe: unknown): string {
  const format = formatName(probe)
  const streams = streamsOf(probe)
  const typeIn = (types: [string, string][]) => types.find(([name]) => format.includes(name))?.[1]
  if (format === 'image2' && streams.some(({ codec_name: codec }) => codec === 'mjpeg')) return 'image/jpeg'
  const isSound = streams.length > 0 && !streams.some(isShown)
  return (isSound && typeIn(SOUND_TYPES)) || typeIn(CONTAINER_TYPES) || 'application/octet-stream'
}
