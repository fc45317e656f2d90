import { platformApi } from '@renderer/platform/api'
import type { AppStore } from '@renderer/store'
import { isDeepSeekV4Model } from '@shared/ai/model-families'
import type { ReviewModel } from '@shared/review/range-chunks'

/** The model line with its limits, by which long ranges are planned. */
export async function readReviewLine(model: string): Promise<ReviewModel> {
  const lines = await platformApi.fetchDuskmereModels().catch(() => undefined)
  const listed = lines?.success ? lines.result.models.find(({ value }) => value === model) : undefined
  return listed ?? { value: model }
}

/** Behind a line's key may stand another model than it names, so its bills count, too. */
export function keepsCache({ projectWorkspaces }: AppStore, projectId: string, model: string): boolean {
  const runs = projectWorkspaces[projectId]?.aiRuns ?? []
  return isDeepSeekV4Model(model) || runs.some((run) => run.model === model && !!run.usage?.cachedInputTokens)
}
