/** A change of a chapter that waits for the author's review. */
export interface ProposedEdit {
  chapterId: string
  /** The document beside the chapter whose text it changes; empty for the chapter's own. */
  documentId: string
  proposalId: string
  editType: string
  preview: string
  oldContent: string
  newContent: string
  /** The words that it replaces, as the model gave them. */
  quote?: string
  /** The waiting proposals whose words these are. They are a part of this one. */
  formerIds?: string[]
}

export interface AppliedEdit {
  chapterId: string
  editType: string
  preview: string
  /** The version that holds the text from before the edit. */
  versionId: string
}
