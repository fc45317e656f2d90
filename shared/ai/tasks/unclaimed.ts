/** Fields that the runner reads for kinds without a row. Each moves into its kind's context when that gets one. */
export type UnclaimedField =
  // Drafts scene by scene
  'sceneFocus'
