import type { AgentRunParams, AgentRunResult } from '@shared/ai/tools'

/** The images that the author chose to go with a split, as its page sent them. */
export interface SplitImageChoice {
  projectId: string
  chapterId: string
  assetKeys: unknown
  assetImageIndexes: unknown
}

/**
 * Runs a script split together with its images: through the coding agent, or as a call with image parts. Nothing when
 * the line takes no images; the split then goes on with its text alone.
 */
export type RunSplitWithImages = (
  params: AgentRunParams,
  choice: SplitImageChoice,
) => Promise<AgentRunResult | undefined>
