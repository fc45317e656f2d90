// The sizes that the author has dragged panels to, kept in page storage.
import { clampedNumber, errorMessage, finiteNumber } from '@shared/values'

interface SizeRange {
  min: number
  max: number
  fallback: number
}

/** A width beyond the range is brought into it. */
export function readStoredWidth(key: string, { min, max, fallback }: SizeRange): number {
  return clampedNumber(localStorage.getItem(key), min, max, fallback)
}

/** A height beyond the range was chosen in another window, and is ignored. */
export function readStoredHeight(key: string, { min, max, fallback }: SizeRange): number {
  const height = finiteNumber(localStorage.getItem(key))
  return height !== undefined && height >= min && height <= max ? height : fallback
}

export const halfWindowHeight = () => Math.floor(window.innerHeight / 2)

export function storeSize(key: string, size: number): void {
  try {
    localStorage.setItem(key, String(size))
  } catch (error) {
    console.warn(`[${key}] not kept:`, errorMessage(error))
  }
}
