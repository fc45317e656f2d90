interface ByteRange {
  start: number
  /** The last byte, not the one behind it. */
  end: number
}

/** The one range that a `Range` header asks for; nothing for the whole file, `false` for what cannot be had. */
export function readByteRange(header: string | undefined, size: number): ByteRange | false | undefined {
  if (header === undefined) return undefined
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header.trim()) ?? []
  if (!first && !Number(last)) return false
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return start <= end && { start, end }
}
