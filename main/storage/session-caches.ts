// The browser caches of canvas sessions. One that a window uses is neither counted nor cleared.
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { unlessMissing } from '@main/support/missing'
import type { StorageOverview } from '@shared/storage/types'
import { PARTITIONS_DIR_NAME } from './project-usage'

interface CachedSession {
  /** A window may open during any wait, so this is asked again after each. */
  isOpen(): boolean
  getCacheSize(): Promise<number>
  clearCache(): Promise<void>
}

/** The session of a partition, when one was made since the start. */
export type GetSession = (partition: string) => CachedSession | undefined

/** The partitions whose sessions a window uses. */
export async function openSessions(root: string, getSession: GetSession): Promise<string[]> {
  const names = (await unlessMissing(readdir(join(root, PARTITIONS_DIR_NAME)))) ?? []
  return names.map((name) => `persist:${name}`).filter((partition) => getSession(partition)?.isOpen())
}

async function idleCacheSize(session: CachedSession): Promise<number> {
  if (session.isOpen()) return 0
  const size = await session.getCacheSize()
  return session.isOpen() ? 0 : size
}

const sum = (values: Iterable<number>) => [...values].reduce((total, value) => total + value, 0)

export async function measureIdleSessionCaches(
  scan: StorageOverview,
  getSession: GetSession,
): Promise<StorageOverview> {
  const sizes = new Map<string, number>()
  const warnings = new Set(scan.warnings)
  for (const partition of scan.partitions) {
    try {
      const session = getSession(partition)
      if (session) sizes.set(partition, await idleCacheSize(session))
    } catch {
      warnings.add('部分浏览器缓存无法统计，请稍后刷新。')
    }
  }
  const projects = scan.projects.map((project) => ({
    ...project,
    cacheBytes: sum(project.partitions.map((partition) => sizes.get(partition) ?? 0)),
    cacheProtected: project.partitions.some((partition) => getSession(partition)?.isOpen()),
  }))
  return { ...scan, projects, browserCacheBytes: sum(sizes.values()), warnings: [...warnings] }
}

export async function clearIdleSessionCaches(partitions: readonly string[], getSession: GetSession) {
  let bytes = 0
  const warnings = new Set<string>()
  for (const partition of new Set(partitions)) {
    try {
      const session = getSession(partition)
      const before = session && (await idleCacheSize(session))
      if (!session || !before) continue
      await session.clearCache()
      bytes += Math.max(0, before - (await session.getCacheSize()))
    } catch {
      warnings.add('部分浏览器缓存未能清理，请稍后重试。')
    }
  }
  return { bytes, warnings: [...warnings] }
}
