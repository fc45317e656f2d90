import type { DeconstructionCatalogEntry } from '@shared/reference-library/cloud-types'

/** A taken-apart work that all accounts may fetch. */
export interface SharedBook {
  accountId: string
  /** Begins the names of its files, and is new with every upload. */
  fileId: string
  entry: DeconstructionCatalogEntry
}
