import { accountResets } from '@renderer/store/account-resets'
import { shallowRef } from 'vue'

// What the library page shows. An import that ends while the page is closed selects its work for the next visit.
export const selectedAssetId = shallowRef('')
export const selectedDocumentId = shallowRef('')
/** A key of `documentTypeKey`; empty shows all documents. */
export const selectedDocumentType = shallowRef('')

export function selectReferenceAsset(assetId: string, documentType = ''): void {
  selectedAssetId.value = assetId
  selectedDocumentId.value = ''
  selectedDocumentType.value = documentType
}

accountResets.add(() => selectReferenceAsset(''))
