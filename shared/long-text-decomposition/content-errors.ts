export interface ModelPrompt {
  system: string
  user: string
}

/** A model's output breaks a rule of the formats. `details` names the offending ids, paths or quotes. */
export class ContentValidationError extends Error {
  override readonly name = 'ContentValidationError'

  constructor(
    readonly code: string,
    message: string,
    readonly details: string[] = [],
  ) {
    super(message)
  }
}

export class PromptBudgetError extends Error {
  override readonly name = 'PromptBudgetError'

  constructor(
    readonly requiredCharacters: number,
    readonly maximumCharacters: number,
    readonly chunkIds: string[],
  ) {
    super(`材料需要 ${requiredCharacters} 字符，预算为 ${maximumCharacters}；必须拆批或定点取证，禁止裁尾。`)
  }
}
