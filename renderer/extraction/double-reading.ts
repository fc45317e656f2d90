// 从正文提取 and 资产拆解 each read the text by themselves. Nobody should pay for both without knowing.
import { longTextJobs, refreshLongTextJobs } from '@renderer/long-text-decomposition/client'
import { isLongTextJobActive, projectAssetJobs } from '@renderer/long-text-decomposition/jobs'
import type { AssetExtractionType } from '@shared/extraction/types'
import { asList } from '@shared/values'

export const doubleReadingQuestion = (other: string) => ({
  title: '同样的正文正在读',
  content: `${other}正在读这些正文。现在开始，AI 会把它们再读一遍，并再次计费。`,
  positiveText: '仍然开始',
})

const sharesOne = (ids: readonly unknown[], others: readonly string[]) => others.some((id) => ids.includes(id))

export async function isExtractionReading(
  projectId: string,
  types: readonly AssetExtractionType[],
  chapterIds: readonly string[],
): Promise<boolean> {
  await refreshLongTextJobs(projectId)
  return projectAssetJobs(longTextJobs.value.values(), projectId, types)
    .filter(isLongTextJobActive)
    .some(({ configuration }) => sharesOne(asList(configuration.sourceChapterIds), chapterIds))
}

export async function isDecompositionReading(projectId: string, chapterIds: readonly string[]): Promise<boolean> {
  const { sendDecomposition } = await import('@renderer/decomposition/client')
  const jobs = await sendDecomposition({ operation: 'list', projectId })
  const running = jobs.find(({ status }) => status === 'running')
  const job = running && (await sendDecomposition({ operation: 'get', jobId: running.id }))
  return job?.chunks.some((chunk) => sharesOne(chunk.chapterIds, chapterIds)) ?? false
}
