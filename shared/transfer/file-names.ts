/** A file name has at most 255 bytes; what comes after the title, also while the file is being written, needs some. */
const MAX_STEM_LENGTH = 60

/** A title as a file name that every system takes. */
export function toFileStem(title: string, fallback: string): string {
  const name = title.trim().slice(0, MAX_STEM_LENGTH) || fallback
  return name.replace(/[\\/:*?"<>|]/g, '-').replace(/\s+/g, '-')
}

/** One segment of a path, which cannot lead into another folder. */
export const isPlainFileName = (name: string): boolean => !/^\.{0,2}$|[/\\\0]/.test(name)
