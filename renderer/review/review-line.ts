import { platformApi } from '@renderer/platform/api'
import type { ReviewModel } from '@shared/review/range-chunks'

/** The model line with its limits, by which long ranges are planned. */
export async function readReviewLine(model: string): Promise<ReviewModel> {
  const lines = await platformApi.fetchDuskmereModels().catch(() => undefined)
  const listed = lines?.success ? lines.result.models.find(({ value }) => value === model) : undefined
  return listed ?? { value: model }
}
