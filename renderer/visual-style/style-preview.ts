import { hasDesktopBridge } from '@renderer/platform/api'
import { type CanvasImageStyle, findCanvasImageStyle } from '@shared/visual-style/canvas-styles'

/** Where the picture of a style is shown from. The desktop has these pictures with the canvas. */
export function stylePreviewAddress({ id, preview }: CanvasImageStyle): string {
  // A stored selection may name a picture that this version no longer carries.
  const path = findCanvasImageStyle(id)?.preview ?? preview.trim()
  if (path.startsWith('/creative-presets/')) {
    return hasDesktopBridge() ? `vq-canvas-preview://local${path}` : path
  }
  return path.startsWith('/') ? `.${path}` : path
}
