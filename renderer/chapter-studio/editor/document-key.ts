/** Names a document in the editor. It travels with every report, so a late one still finds its record. */
export type DocumentKey = `main:${string}` | `parallel:${string}`

export const mainDocumentKey = (chapterId: string): DocumentKey => `main:${chapterId}`
export const parallelDocumentKey = (documentId: string): DocumentKey => `parallel:${documentId}`

export function parseDocumentKey(key: DocumentKey): { type: 'main' | 'parallel'; id: string } {
  return { type: key.startsWith('main:') ? 'main' : 'parallel', id: key.slice(key.indexOf(':') + 1) }
}
