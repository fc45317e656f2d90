import { trimmedText } from '@shared/values'
import { hasControlCharacter } from '../transport/paths'

function webAddress(value: unknown): string {
  const address = trimmedText(value)
  const url = address && !hasControlCharacter(address) && URL.canParse(address) ? new URL(address) : undefined
  if (!url?.host || !['https:', 'http:'].includes(url.protocol)) throw new Error('Invalid external URL')
  return address
}

/** Throws for all but web addresses. */
export async function openExternalUrl(value: unknown): Promise<void> {
  window.open(webAddress(value), '_blank', 'noopener,noreferrer')
}

/**
 * A window for an address that is still to be asked for. It is taken in the click itself: at the end of a slow line the
 * browser opens none.
 */
export function reserveWindow() {
  // The desktop's window hands the address to the system's browser, and has no handle of that.
  const isHandedOn = 'vqDesktopBridge' in window
  const reserved = isHandedOn ? undefined : window.open('', '_blank')
  if (reserved) reserved.opener = null
  return {
    show(value: unknown): void {
      const address = webAddress(value)
      if (isHandedOn) window.open(address, '_blank')
      else if (reserved) reserved.location.replace(address)
      else throw new Error('浏览器拦截了授权窗口，请允许当前站点弹出窗口后重试。')
    },
    close: () => reserved?.close(),
  }
}
