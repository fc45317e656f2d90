/** Texts in Latin-1, each with the offset at which it stands. */
type Signature = readonly [mime: string, ...marks: (readonly [offset: number, text: string])[]]

const PNG: Signature = ['image/png', [0, '\x89PNG\r\n\x1a\n']]
const JPEG: Signature = ['image/jpeg', [0, '\xff\xd8\xff']]
const WEBP: Signature = ['image/webp', [0, 'RIFF'], [8, 'WEBP']]

const GENERATED_SIGNATURES: Signature[] = [PNG, JPEG, WEBP, ['image/gif', [0, 'GIF87a']], ['image/gif', [0, 'GIF89a']]]
const IMAGE_SIGNATURES: Signature[] = [...GENERATED_SIGNATURES, ['image/bmp', [0, 'BM']]]
const ASSET_SIGNATURES: Signature[] = [
  PNG,
  JPEG,
  ['image/gif', [0, 'GIF8']],
  WEBP,
  ['audio/wav', [0, 'RIFF'], [8, 'WAVE']],
]

const EXTENSION_MIMES = new Map(
  Object.entries({
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    webp: 'image/webp',
    gif: 'image/gif',
    wav: 'audio/wav',
    mp3: 'audio/mpeg',
    ogg: 'audio/ogg',
    opus: 'audio/ogg',
    m4a: 'audio/mp4',
    aac: 'audio/aac',
    txt: 'text/plain;charset=utf-8',
    md: 'text/plain;charset=utf-8',
  }),
)

function matchSignature(bytes: Uint8Array, signatures: Signature[]): string | undefined {
  const head = String.fromCharCode(...bytes.subarray(0, 12))
  return signatures.find(([, ...marks]) => marks.every(([offset, text]) => head.startsWith(text, offset)))?.[0]
}

export function sniffImageMime(bytes: Uint8Array): string | undefined {
  return matchSignature(bytes, IMAGE_SIGNATURES)
}

/** For what a service sent. The two letters that mark a bitmap may as well open a text. */
export function sniffGeneratedImageMime(bytes: Uint8Array): string | undefined {
  return matchSignature(bytes, GENERATED_SIGNATURES)
}

/** For the files that a workspace keeps, voices among them. */
export function sniffAssetMime(bytes: Uint8Array): string | undefined {
  return matchSignature(bytes, ASSET_SIGNATURES)
}

export function assetMimeFromExtension(extension: string): string {
  return EXTENSION_MIMES.get(extension.replace(/^\./, '').toLowerCase()) ?? 'image/png'
}

export function assetMimeFromBytes(bytes: Uint8Array, fallbackExtension: string): string {
  return sniffAssetMime(bytes) ?? assetMimeFromExtension(fallbackExtension)
}

/** Without parameters, in lower case; empty when there is none. */
export function bareMimeType(mimeType: string | undefined): string {
  return (mimeType ?? '').split(';', 1)[0]!.trim().toLowerCase()
}

/** The same, and empty where it says nothing: many stores know no types, and call everything a stream of bytes. */
export function tellingMimeType(mimeType: string | null): string {
  const type = bareMimeType(mimeType ?? '')
  return /^(?:application|binary)\/octet-stream$/.test(type) ? '' : type
}

/** The type that the bytes have, provided that the declared one is an image type at all. */
export function referenceImageMime(bytes: Uint8Array, declaredMime: string): string {
  const declared = bareMimeType(declaredMime)
  if (!IMAGE_SIGNATURES.some(([mime]) => mime === declared)) throw new Error('MANAGED_REFERENCE_MIME_REJECTED')
  const sniffed = sniffImageMime(bytes)
  if (!sniffed) throw new Error('MANAGED_REFERENCE_IMAGE_SIGNATURE_INVALID')
  return sniffed
}
