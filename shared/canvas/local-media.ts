// Where the canvas backend serves its own media. A path that leads elsewhere is never read on the canvas's behalf.

export const MANAGED_SEEDANCE_LOCAL_MEDIA_PATH_PREFIXES = [
  '/vq-canvas-imports/',
  '/library/media/',
  '/media/',
  '/output/',
  '/data/uploads/',
  '/data/assets/',
]

/** The decoded path with single slashes; nothing for one that could lead out of its folder. */
export function safeCanvasPath(path: string): string | undefined {
  let decoded: string
  try {
    decoded = decodeURIComponent(path).replaceAll('\\', '/')
  } catch {
    return undefined
  }
  if (!decoded.startsWith('/') || decoded.includes('\0')) return undefined
  const segments = decoded.split('/').filter(Boolean)
  return segments.some((segment) => segment === '.' || segment === '..') ? undefined : `/${segments.join('/')}`
}

export function isAllowedCanvasLocalMediaPath(path: string): boolean {
  const safePath = safeCanvasPath(path)
  return MANAGED_SEEDANCE_LOCAL_MEDIA_PATH_PREFIXES.some((prefix) => safePath?.startsWith(prefix))
}
