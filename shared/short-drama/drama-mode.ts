import type { WorkflowDocument } from '@shared/outline/types'
import type { DramaMode, ProjectRecord } from '@shared/projects/types'

export const DRAMA_PLATFORMS = {
  domestic: ['红果', '抖音', '快手', '微信短剧'],
  overseas: ['ReelShort', 'DramaBox', 'ShortMax', 'GoodShort'],
} as const

/** 红果短剧 is 红果, too. Nothing of a platform that the author has named himself. */
export const dramaModeOfPlatform = (platform: string): DramaMode | undefined =>
  (['domestic', 'overseas'] as const).find((mode) =>
    DRAMA_PLATFORMS[mode].some((name) => platform === name || platform === `${name}短剧`),
  )

type Documents = readonly Pick<WorkflowDocument, 'content'>[]

const OVERSEAS_PLATFORMS = ['ReelShort', 'DramaBox']
const OVERSEAS_SETTING = /输出模式[:：]\s*(?:overseas|海外)|输出语言[:：]\s*(?:English|en-US)|Hollywood Standard/i

export function inferDramaModeFromWorkflowDocuments(documents: Documents): DramaMode {
  const text = documents.map(({ content }) => content.trim()).join('\n')
  return OVERSEAS_SETTING.test(text) || OVERSEAS_PLATFORMS.some((name) => text.includes(name)) ? 'overseas' : 'domestic'
}

export function resolveProjectDramaMode(
  project: Pick<ProjectRecord, 'projectKind' | 'dramaMode' | 'targetPlatform'>,
  documents: Documents,
): DramaMode {
  if (project.projectKind !== 'short-drama') return 'domestic'
  if (project.dramaMode === 'overseas' || OVERSEAS_PLATFORMS.includes(project.targetPlatform)) return 'overseas'
  // The files may still speak of the platform that it began for, or of one to learn from.
  if (dramaModeOfPlatform(project.targetPlatform) === 'domestic') return 'domestic'
  return inferDramaModeFromWorkflowDocuments(documents)
}
