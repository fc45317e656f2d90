import { join } from 'node:path'
import { partitionFolderName } from '../partition-name'
import type { CredentialCipher, DesktopServices, ThemeSource } from '../types'
import { createPageRenderer } from './page-renderer'
import { type ChromiumPartition, createPartition } from './partition'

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

export interface ChromiumServices extends DesktopServices {
  setTheme(theme: ThemeSource): void
}

/** Starts no browser by itself. */
export function createChromiumServices(options: ChromiumServicesOptions): ChromiumServices {
  const { executable, partitionsDir, renderingDir, extraArgs, credentials } = options
  const renderer = createPageRenderer({ executable, profileDir: renderingDir, extraArgs })
  const partitions = new Map<string, ChromiumPartition>()
  let theme: ThemeSource = 'system'

  return {
    credentials,
    partition(name) {
      const folder = partitionFolderName(name)
      const partition =
        partitions.get(folder) ??
        createPartition(folder, { ...options, profileDir: join(partitionsDir, folder) }, theme)
      partitions.set(folder, partition)
      return partition
    },
    renderHtml: renderer.renderHtml,
    setTheme(source) {
      theme = source
      for (const partition of partitions.values()) partition.setTheme(source)
    },
    async stop() {
      await Promise.all([renderer.stop(), ...[...partitions.values()].map((partition) => partition.stop())])
    },
  }
}
