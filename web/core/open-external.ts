import { trimmedText } from '@shared/values'
import { hasControlCharacter } from '../transport/paths'

function webAddress(value: unknown): string {
  const address = trimmedText(value)
  const url = address && !hasControlCharacter(address) && URL.canParse(address) ? new URL(address) : undefined
  if (!url?.host || !['https:', 'http:'].includes(url.protocol)) throw new Error('Invalid external URL')
  return address
}

/** Throws for all but web addresses and, with `detectBlockedPopup`, when the browser opens no window. */
export async function openExternalUrl(value: unknown, detectBlockedPopup = false): Promise<void> {
  const address = webAddress(value)
  if (!detectBlockedPopup) {
    window.open(address, '_blank', 'noopener,noreferrer')
    return
  }
  // With "noopener" the browser would answer nothing, whether it opens a window or not.
  const opened = window.open(address, '_blank')
  if (opened) opened.opener = null
  // The desktop's window hands the address to the system's browser, and has no handle of that.
  else if (!('vqDesktopBridge' in window)) throw new Error('浏览器拦截了授权窗口，请允许当前站点弹出窗口后重试。')
}
