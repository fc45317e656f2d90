/** A title as a file name that every system takes. */
export function toFileStem(title: string, fallback: string): string {
  return (title.trim() || fallback).replace(/[\\/:*?"<>|]/g, '-').replace(/\s+/g, '-')
}

/** One segment of a path, which cannot lead into another folder. */
export const isPlainFileName = (name: string): boolean => !/^\.{0,2}$|[/\\\0]/.test(name)
