// The one cache of stored images in a form that pages can show. It is not reactive: views go through `useAssetImage`.
import { platformApi } from '@renderer/platform/api'
import { createGate } from '@shared/async/gate'
import { abortable } from '@shared/async/waits'
import { isAssetRelativePath, isCloudAssetMediaReference } from '@shared/images/references'
import type { AssetImageRead, AssetImageVariant } from '@shared/images/types'
import { errorMessage } from '@shared/values'

export const MAX_CONCURRENT_ASSET_IMAGE_READS = 6
/**
 * The cache has two limits, and passing either one starts the removal of the entries that were
 * unused the longest.
 */
const MAX_ASSET_IMAGE_CACHE_SIZE = 600
export const MAX_ASSET_IMAGE_CACHE_BYTES = 128 * 1024 * 1024

/**
 * Used when the host names no expiry. The shorter lifetime below applies when it names one that
 * `Date.parse` cannot read.
 */
const DEFAULT_LIFETIME_MS = 24 * 60 * 60_000
const UNKNOWN_LIFETIME_MS = 55 * 60_000
const VARIANTS: AssetImageVariant[] = ['thumbnail', 'full']

interface AssetImageOptions {
  /** By default the full image. */
  variant?: AssetImageVariant
}

export type AssetImageResolution =
  { status: 'idle' | 'loading' | 'ready' } | { status: 'error'; errorCode: string; error: string }

/**
 * `expiresAt` is in milliseconds since the epoch. `sizeBytes` is the host's figure if that is a
 * positive number, and otherwise the length of `value`.
 */
interface Entry {
  value: string
  expiresAt: number
  sizeBytes: number
}

/**
 * One read shared by all callers that want the same key. `consumers` decides whether a queued read
 * is still worth sending, and `started` marks the point after which it is no longer withdrawn.
 */
interface PendingRead {
  promise: Promise<string>
  consumers: number
  started: boolean
  leaveQueue: AbortController
}

/** In the order of their last use, the oldest first. */
const entries = new Map<string, Entry>()
/**
 * A failure does not block another attempt: scheduling a new read removes it. Until then it is
 * what `getAssetImageResolution` reports.
 */
const failures = new Map<string, { errorCode: string; error: string }>()
/**
 * Being in this map is what entitles a read to store its result. A read that finds itself removed
 * or replaced drops its answer.
 */
const pendingReads = new Map<string, PendingRead>()
const readers = createGate(MAX_CONCURRENT_ASSET_IMAGE_READS)

const assetImageVariant = (options?: AssetImageOptions) => options?.variant ?? 'full'
/**
 * The variant is part of the key, so `thumbnail:assets/p/a.png` and `full:assets/p/a.png` are
 * read, kept and fail independently.
 */
const assetImageCacheKey = (path: string, options?: AssetImageOptions) => `${assetImageVariant(options)}:${path}`
const keysOfBothVariants = (path: string) => VARIANTS.map((variant) => assetImageCacheKey(path, { variant }))

/** Every other reference is shown as it stands, unless it leads to somebody else's server. */
export function requiresVerifiedRead(value: string): boolean {
  return isAssetRelativePath(value.trim()) || isCloudAssetMediaReference(value)
}

/** Showing it would tell its owner who has opened the page, and when, and whatever a model has put into the address. */
export function isForeignAddress(value: string): boolean {
  // A relative path resolves against the page and so has its origin. Text that cannot be parsed
  // falls back to `location` itself and counts as not foreign. A `data:` address is let through by
  // the protocol test below.
  const { protocol, origin } = URL.canParse(value, location.href) ? new URL(value, location.href) : location
  return /^https?:$/.test(protocol) && origin !== location.origin
}

/**
 * The first pass drops what has expired and adds up the rest, so that live images are not removed
 * to make room for dead ones. The second goes from the oldest entry on until both limits hold:
 * with 601 small entries, it removes one.
 */
function pruneAssetImageCache(): void {
  const now = Date.now()
  let bytes = 0
  for (const [key, entry] of entries) {
    if (entry.expiresAt <= now) entries.delete(key)
    else bytes += entry.sizeBytes
  }
  for (const [key, entry] of entries) {
    if (entries.size <= MAX_ASSET_IMAGE_CACHE_SIZE && bytes <= MAX_ASSET_IMAGE_CACHE_BYTES) return
    entries.delete(key)
    bytes -= entry.sizeBytes
  }
}

function keep(key: string, value: string, { expiresAt, cacheBytes = 0 }: AssetImageRead): void {
  // Setting a key that exists would leave it at its old place in the `Map`. Deleting it first
  // moves it to the end, among the most recently used.
  entries.delete(key)
  entries.set(key, {
    value,
    expiresAt: expiresAt ? Date.parse(expiresAt) || Date.now() + UNKNOWN_LIFETIME_MS : Date.now() + DEFAULT_LIFETIME_MS,
    sizeBytes: Number.isFinite(cacheBytes) && cacheBytes > 0 ? cacheBytes : value.length,
  })
  failures.delete(key)
  pruneAssetImageCache()
}

async function readFromHost(
  key: string,
  path: string,
  variant: AssetImageVariant,
  isForgotten: () => boolean,
): Promise<string> {
  try {
    const answer = await platformApi.readAssetImage({ path, variant })
    // The cache may have been cleared while the host was answering. Storing the result now would
    // bring back what was just forgotten, and recording a failure would be equally wrong.
    if (isForgotten()) return ''
    // An address is preferred to inline data. A successful answer with neither is treated as a
    // failure with the code `asset-unavailable`.
    const value = answer.success && (answer.url || answer.dataUrl)
    if (value) {
      keep(key, value, answer)
      return value
    }
    const { errorCode, error } = answer.success ? {} : answer
    failures.set(key, { errorCode: errorCode || 'asset-unavailable', error: error || '图片资源不可用' })
  } catch (error) {
    if (isForgotten()) return ''
    failures.set(key, { errorCode: 'asset-read-failed', error: errorMessage(error, '图片资源读取失败') })
  }
  return ''
}

function forgetRead(key: string, read: PendingRead): void {
  // After a clearing, a newer read may sit under the same key. The comparison keeps an older read
  // that finishes late from removing it.
  if (pendingReads.get(key) === read) pendingReads.delete(key)
}

function scheduleAssetImageRead(key: string, path: string, variant: AssetImageVariant): PendingRead {
  const leaveQueue = new AbortController()
  // `job` uses `read`, which is declared further down, so it must not run before `run` has
  // returned.
  async function job() {
    leaveQueue.signal.throwIfAborted()
    read.started = true
    const value = await readFromHost(key, path, variant, () => pendingReads.get(key) !== read)
    forgetRead(key, read)
    return value
  }
  // Leaving the queue rejects the promise. Turning that into the empty text here keeps it from
  // surfacing as an unhandled rejection when no caller is left.
  const promise = readers.run(job, leaveQueue.signal).catch(() => '')
  const read: PendingRead = { promise, consumers: 0, started: false, leaveQueue }
  // `getAssetImageResolution` looks at failures before pending reads, so an old failure would hide
  // that the image is loading again.
  failures.delete(key)
  pendingReads.set(key, read)
  return read
}

/** A read that nobody waits for any more is never sent; one that has started still fills the cache. */
function joinAssetImageRead(key: string, read: PendingRead, signal?: AbortSignal): Promise<string> {
  function leave() {
    // With two callers, the first to leave lowers the count to 1 and nothing else happens. A read
    // that has started also stays in the map, so later callers can still join it.
    if (--read.consumers > 0 || read.started) return
    read.leaveQueue.abort()
    // Without this, the next caller would join the aborted read and get the empty text instead of
    // a new attempt.
    forgetRead(key, read)
  }
  read.consumers++
  signal?.addEventListener('abort', leave, { once: true })
  // The signal ends the wait of this caller only; the shared read goes on for the others.
  return abortable(read.promise, signal)
    .catch(() => '')
    .finally(() => signal?.removeEventListener('abort', leave))
}

export function getCachedAssetImage(value: string, options?: AssetImageOptions): string {
  const path = value.trim()
  if (!requiresVerifiedRead(path)) return isForeignAddress(path) ? '' : path
  const key = assetImageCacheKey(path, options)
  const entry = entries.get(key)
  // Taking the entry out and putting it back marks it as the last used. An expired one is simply
  // not put back.
  entries.delete(key)
  if (!entry || entry.expiresAt <= Date.now()) return ''
  entries.set(key, entry)
  return entry.value
}

/** Answers the empty text when the image is unavailable or the signal aborts; never rejects. */
export async function resolveAssetImage(
  value: string,
  options: AssetImageOptions & { signal?: AbortSignal } = {},
): Promise<string> {
  const path = value.trim()
  if (!path || options.signal?.aborted) return ''
  const cached = getCachedAssetImage(path, options)
  if (cached) return cached
  const key = assetImageCacheKey(path, options)
  // Several views asking for the same image and variant at once share a single call to the host.
  const read = pendingReads.get(key) ?? scheduleAssetImageRead(key, path, assetImageVariant(options))
  return joinAssetImageRead(key, read, options.signal)
}

export function getAssetImageResolution(value: string, options?: AssetImageOptions): AssetImageResolution {
  // Asking for the state counts as a use, because the lookup moves the entry to the end of the
  // cache.
  if (getCachedAssetImage(value, options)) return { status: 'ready' }
  const key = assetImageCacheKey(value.trim(), options)
  const failure = failures.get(key)
  if (failure) return { status: 'error', ...failure }
  return { status: pendingReads.has(key) ? 'loading' : 'idle' }
}

/** Without any reference, everything is forgotten; without options, both variants are. */
export function clearAssetImageCache(value?: string, options?: AssetImageOptions): void {
  if (value === undefined) {
    // Dropping the pending reads also disowns those under way: their answers are discarded and
    // their callers get the empty text. Clearing a single reference leaves its read alone, which
    // may then fill the cache again.
    for (const known of [entries, failures, pendingReads]) known.clear()
    return
  }
  const path = value.trim()
  for (const key of options ? [assetImageCacheKey(path, options)] : keysOfBothVariants(path)) {
    entries.delete(key)
    failures.delete(key)
  }
}

/** Answers whether there was a failure to forget. */
export function resetAssetImageFailure(value: string): boolean {
  // A key can have both a failure and a pending read, if a view reports a broken image meanwhile.
  // Such a key is left out, since its read is already the new attempt.
  const failed = keysOfBothVariants(value.trim()).filter((key) => failures.has(key) && !pendingReads.has(key))
  for (const key of failed) failures.delete(key)
  return failed.length > 0
}

export function markAssetImageLoadFailed(value: string, options?: AssetImageOptions): void {
  if (!requiresVerifiedRead(value)) return
  const key = assetImageCacheKey(value.trim(), options)
  // The host delivered this image but the view could not show it. Removing the entry makes the
  // next `resolveAssetImage` read it anew instead of returning the same broken value.
  entries.delete(key)
  failures.set(key, { errorCode: 'image-decode-failed', error: '图片内容无法显示，请重新检查云端资源' })
}
