import { hasDesktopBridge } from '@renderer/platform/api'

const DESKTOP_BRAND = '砚舟写作'
const WEB_BRAND = '栗栗漫剧'

/** Put in by the build, from package.json. */
export const APP_VERSION: string = import.meta.env.VITE_APP_VERSION ?? ''

export function getProductBrand(): string {
  return hasDesktopBridge() ? DESKTOP_BRAND : WEB_BRAND
}

/** On the desktop the page's title is the window's, which also names the version. */
export function applyProductDocumentTitle(page: Document = document): void {
  page.title = hasDesktopBridge() && APP_VERSION ? `${DESKTOP_BRAND} v${APP_VERSION}` : getProductBrand()
}
