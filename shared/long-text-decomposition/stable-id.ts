import { sha256Hex } from '../text/sha256'

/** The same parts give the same id in every run. */
export function stableId(namespace: string, ...parts: string[]): string {
  return `${namespace}-${sha256Hex(JSON.stringify(parts)).slice(0, 24)}`
}
