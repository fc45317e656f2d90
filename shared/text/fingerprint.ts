/** 32-bit FNV-1a over UTF-16 units, unsigned. For noticing changes, not for security. */
export function fnv1a(text: string): number {
  let hash = 0x811c9dc5
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193)
  return hash >>> 0
}

export function fnv1aBase36(text: string): string {
  return fnv1a(text).toString(36)
}

/** Eight lower-case hexadecimal digits. */
export function fnv1aHex(text: string): string {
  return fnv1a(text).toString(16).padStart(8, '0')
}

/** Length and hash of the text as it stands, both in base 36: `abc` gives `3-7aigaz`. */
export function textFingerprint(text: string): string {
  return `${text.length.toString(36)}-${fnv1aBase36(text)}`
}
