import type { CredentialCipher, DesktopServices } from '../types'
import { createPageRenderer } from './page-renderer'

export interface ChromiumServicesOptions {
  executable: string
  /** Each partition has a folder of its own in it. The caller holds the single-instance lock. */
  partitionsDir: string
  /** Is emptied: nothing of a rendered page is kept. */
  renderingDir: string
  headless?: boolean
  extraArgs?: string[]
  /** The bundle of `desktop/page/`. */
  pageScript: string
  credentials: CredentialCipher
}

/** Starts no browser by itself. */
export function createChromiumServices(options: ChromiumServicesOptions): DesktopServices {
  const { executable, renderingDir, extraArgs, credentials } = options
  const renderer = createPageRenderer({ executable, profileDir: renderingDir, extraArgs })
  return {
    credentials,
    partition(name) {
      throw new Error(`The partition ${name} cannot be opened yet`)
    },
    renderHtml: renderer.renderHtml,
    stop: renderer.stop,
  }
}
