export const MAX_AUDIO_BYTES = 25 * 2 ** 20
export const AUDIO_TOO_LARGE = '角色声音超过 25MB 限制'

const MIN_AUDIO_BYTES = 16
const WAV_HEADER_BYTES = 44

const textAt = (bytes: Buffer, offset: number, length = 4) => bytes.toString('latin1', offset, offset + length)

/** AAC and MP3 frames begin alike, so there the file's own extension decides. */
export function detectAudioExtension(bytes: Buffer, fallbackExtension = 'wav'): string {
  const beginsFrame = (mask: number) => bytes[0] === 0xff && ((bytes[1] ?? 0) & mask) === mask
  if (textAt(bytes, 0) === 'RIFF' && textAt(bytes, 8) === 'WAVE') return 'wav'
  if (textAt(bytes, 0) === 'OggS') return 'ogg'
  if (textAt(bytes, 0, 3) === 'ID3') return 'mp3'
  if (fallbackExtension === 'aac' && beginsFrame(0xf0)) return 'aac'
  if (beginsFrame(0xe0)) return 'mp3'
  if (textAt(bytes, 4) === 'ftyp') return 'm4a'
  throw new Error('角色声音文件头无效，仅允许 WAV、MP3、OGG、M4A 或 AAC')
}

/** Answers the extension that the bytes call for. */
export function assertAudioBytes(bytes: Buffer, fallbackExtension?: string): string {
  if (bytes.length < MIN_AUDIO_BYTES) throw new Error('角色声音文件为空或已损坏')
  if (bytes.length > MAX_AUDIO_BYTES) throw new Error(AUDIO_TOO_LARGE)
  return detectAudioExtension(bytes, fallbackExtension)
}

export function wavDurationSeconds(bytes: Buffer): number | undefined {
  if (bytes.length < WAV_HEADER_BYTES || textAt(bytes, 0) !== 'RIFF') return undefined
  let byteRate = 0
  for (let head = 12; head + 8 <= bytes.length; ) {
    const id = textAt(bytes, head)
    const size = bytes.readUInt32LE(head + 4)
    const body = head + 8
    if (id === 'fmt ' && body + 12 <= bytes.length) byteRate = bytes.readUInt32LE(body + 8)
    if (id === 'data') {
      // A streamed file declares more than it holds.
      const held = Math.min(size, bytes.length - body)
      return held && byteRate ? Math.round((held / byteRate) * 1000) / 1000 : undefined
    }
    head = body + size + (size % 2)
  }
  return undefined
}
