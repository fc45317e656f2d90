/** What only this machine has of a team's work: written after the cloud last had the record, or never sent. */
export interface UnsharedWork {
  chapters: number
  /** Storyboards, cards, worldview, outline and other documents. */
  others: number
  /** Texts of chapters that gave way to the team's, and that the author wanted to keep. */
  copies: number
  /** Texts that were replaced and are left in the sync log. */
  replacedTexts: number
  /** What the author has set for the whole work, by name. */
  settings: string[]
}
