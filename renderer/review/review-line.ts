import { platformApi } from '@renderer/platform/api'
import { isGpt56SolModel } from '@shared/ai/model-families'
import type { ReviewModel } from '@shared/review/range-chunks'

/** The model line with its limits, where long ranges are planned by them. */
export async function readReviewLine(model: string): Promise<ReviewModel> {
  const lines = isGpt56SolModel(model) ? await platformApi.fetchDuskmereModels().catch(() => undefined) : undefined
  const listed = lines?.success ? lines.result.models.find(({ value }) => value === model) : undefined
  return listed ?? { value: model }
}
