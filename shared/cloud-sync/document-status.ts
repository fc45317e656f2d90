/** A finished split document whose newest text the cloud has not got yet. */
export interface WaitingDocument {
  documentId: string
  state: 'publishing' | 'publish-failed'
}
