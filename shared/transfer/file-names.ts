/** A title as a file name that every system takes. */
export function toFileStem(title: string, fallback: string): string {
  return (title.trim() || fallback).replace(/[\\/:*?"<>|]/g, '-').replace(/\s+/g, '-')
}
