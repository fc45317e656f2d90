import { trimmedText } from '@shared/values'
import { decodedPath, isForeign } from '../transport/paths'

/** By then the browser has begun to read it. */
const BLOB_LIFETIME_MS = 60_000

const IMAGE_DATA_URL = /^data:image\/(?:png|jpe?g|webp|gif);base64,[a-z0-9+/]+={0,2}$/i

// biome-ignore lint/suspicious/noControlCharactersInRegex: no file name holds them.
const safeFileName = (name: string) => name.replace(/[\\/:*?"<>|\u0000-\u001f\u007f]/g, '_').trim() || '下载'

/** True when the download was started. */
function download(fileName: string, target: string): boolean {
  try {
    const link = Object.assign(document.createElement('a'), {
      href: target,
      download: safeFileName(fileName),
      rel: 'noopener',
    })
    document.body.append(link)
    link.click()
    link.remove()
    return true
  } catch {
    return false
  }
}

/** Browsers drop a data link of some megabytes without a word, and a book has more. */
export function downloadBrowserText(fileName: string, text: string, type = 'text/plain;charset=utf-8'): boolean {
  const address = URL.createObjectURL(new Blob([text], { type }))
  setTimeout(() => URL.revokeObjectURL(address), BLOB_LIFETIME_MS)
  return download(fileName, address)
}

export function downloadBrowserDataUrl(fileName: string, dataUrl: string): boolean {
  return IMAGE_DATA_URL.test(dataUrl) && download(fileName, dataUrl)
}

export function downloadBrowserPath(fileName: string, path: string): boolean {
  return isSafeDownloadPath(path) && download(fileName, path)
}

/** Whether these are all keys of a query, each there once and with a fitting value. */
function hasOnly(
  query: URLSearchParams,
  rules: Record<string, RegExp>,
  optional: Record<string, RegExp> = {},
): boolean {
  const keys = [...query.keys()]
  const all = { ...rules, ...optional }
  return (
    new Set(keys).size === keys.length &&
    Object.keys(rules).every((key) => query.has(key)) &&
    [...query].every(([key, value]) => Object.hasOwn(all, key) && all[key]?.test(value))
  )
}

/** The places of this origin from which a page may save files. */
export function isSafeDownloadPath(path: string): boolean {
  if (isForeign(path)) return false
  const place = decodedPath(path)
  if (place === undefined || place.includes('//')) return false
  const query = new URLSearchParams(/\?([^#]*)/.exec(path)?.[1])
  if (place === '/api/vq-web/archives') return hasOnly(query, { projectId: /./s, format: /^binary$/ })
  if (/^\/api\/vq-web\/media\/[^/]+$/.test(place))
    return hasOnly(query, { projectId: /./s }, { v: /^[A-Za-z0-9_-]{1,32}$/, ticket: /^\d+\.[0-9a-f]+$/ })
  return /^\/api\/vq-web\/exports(?:\/|$)/.test(place) || place.startsWith('/m/')
}

/** Where the backend offers an export; empty when it names no safe place. */
export function resolveExportDownloadPath(kind: string, { downloadUrl, exportId }: Record<string, unknown>): string {
  const offered = trimmedText(downloadUrl)
  if (isSafeDownloadPath(offered)) return offered
  const id = trimmedText(exportId)
  return id && `/api/vq-web/exports?kind=${kind}&exportId=${encodeURIComponent(id)}`
}
