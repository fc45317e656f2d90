import type { VqDesktopBridge } from '@shared/external-jobs/desktop-bridge'

/** The desktop behind a page of the browser edition; nothing in a plain browser. */
export const desktopJobs = (): VqDesktopBridge | undefined => Reflect.get(globalThis, 'vqDesktopBridge')
