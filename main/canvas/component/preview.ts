// The pictures of the canvas's styles, which the studio's own page shows too.
import { join } from 'node:path'
import { serveFile } from '@desktop/serve-file'
import type { PageRequest, PageResponse } from '@desktop/types'

const PREVIEW_ADDRESS = /^vq-canvas-preview:\/\/local\/creative-presets\/([^/?#]+)$/
/** Seen after decoding, or an escape could still lead out of the folder. */
const PREVIEW_NAME = /^(?!\.)[^/\\\0:]+\.(?:png|jpe?g|webp)$/i

const HEADERS = { 'cache-control': 'public, max-age=3600', 'x-content-type-options': 'nosniff' }

/** The file that an address names; nothing for an address that names none. */
export function resolveCanvasPreview(address: string, frontend: string): string | undefined {
  const [, name = ''] = PREVIEW_ADDRESS.exec(address) ?? []
  try {
    const decoded = decodeURIComponent(name)
    return PREVIEW_NAME.test(decoded) ? join(frontend, 'creative-presets', decoded) : undefined
  } catch {
    return undefined
  }
}

export async function serveCanvasPreview(request: PageRequest, frontend: string): Promise<PageResponse> {
  const file = resolveCanvasPreview(request.url.href, frontend)
  if (!file) return { status: 400 }
  const answer = await serveFile(request, file, HEADERS)
  return answer ?? { status: 404 }
}
