import nodePath, { type PlatformPath } from 'node:path'

/** The target's path below `root`; nothing when it is the root itself or lies outside. */
export function relativeManagedPath(root: string, target: string, path: PlatformPath = nodePath): string | undefined {
  const relative = path.relative(root, target)
  if (!relative || path.isAbsolute(relative) || relative.split(path.sep).includes('..')) return undefined
  return relative
}
