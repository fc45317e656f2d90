/** What only this machine has of a team's work: written after the cloud last had the record, or never sent. */
export interface UnsharedWork {
  chapters: number
  /** Storyboards, cards, worldview, outline and other documents. */
  others: number
}
