import type { CredentialCipher, DesktopServices } from '../types'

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
export function createChromiumServices({ credentials }: ChromiumServicesOptions): DesktopServices {
  return {
    credentials,
    partition(name) {
      throw new Error(`The partition ${name} cannot be opened yet`)
    },
    async renderHtml() {
      throw new Error('Pages cannot be rendered yet')
    },
    async stop() {},
  }
}
