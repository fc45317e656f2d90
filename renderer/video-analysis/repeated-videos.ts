// Whoever adds a few episodes picks the whole folder again. What was analysed is paid for only once, unless he wants it.
import { type Confirm, choose } from '@renderer/design/confirm'
import { isUntold } from '@shared/video-analysis/organize'
import type { PickedVideoFile, VideoAnalysisArchive, VideoAnalysisJob } from '@shared/video-analysis/types'
import { isInProgress } from './statuses'

const NAMED_FILES = 3

const isOfUse = (job: VideoAnalysisJob) => isInProgress(job) || (job.status === 'succeeded' && !isUntold(job))

/** Answers the videos to be sent; none when the author thinks better of it. `jobs` are those of the archive. */
export async function withoutRepeated(
  { name }: VideoAnalysisArchive,
  files: readonly PickedVideoFile[],
  jobs: readonly VideoAnalysisJob[],
  confirm: Confirm,
): Promise<readonly PickedVideoFile[]> {
  const analysed = new Set(jobs.filter(isOfUse).map(({ originalName }) => originalName))
  const repeated = files.filter(({ fileName }) => analysed.has(fileName))
  const others = files.filter((file) => !repeated.includes(file))
  if (repeated.length === 0) return files

  const named = repeated.slice(0, NAMED_FILES).map(({ fileName }) => fileName)
  const rest = repeated.length > NAMED_FILES ? `等 ${repeated.length} 个视频` : ''
  const question = {
    title: '这些视频已经提交过',
    content: `档案“${name}”里已有 ${named.join('、')}${rest}的分析结果，或者正在分析。重新分析会再次计费。`,
  }
  const again = `重新分析 ${repeated.length} 个`
  if (others.length === 0) return (await confirm({ ...question, positiveText: again })) ? files : []
  const answer = await choose(confirm, {
    ...question,
    positiveText: `只提交其余 ${others.length} 个`,
    negativeText: '全部提交',
  })
  return answer === 'positive' ? others : answer ? files : []
}
