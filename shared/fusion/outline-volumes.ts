import type { OutlineVolume } from '@shared/outline/types'
import { uniqueId } from '@shared/values'
import type { FusionWorkspaceState } from './types'

const WORDS_PER_CHAPTER = 3000

/** The outline that a new fusion project starts with: one volume per group of its board. */
export function createFusionOutlineVolumes({ projectKind, groups }: FusionWorkspaceState): OutlineVolume[] {
  const isNovel = projectKind === 'novel'
  return groups.map(({ startEpisode, endEpisode }) => {
    const range = `${startEpisode}-${endEpisode}`
    const unitCount = endEpisode - startEpisode + 1
    return {
      id: uniqueId(`fusion-volume-${range}`),
      title: `第${range}${isNovel ? '章' : '集'}`,
      wordTarget: isNovel ? String(unitCount * WORDS_PER_CHAPTER) : `${unitCount}集`,
      summary: `等待融合画布生成并确认本阶段${isNovel ? '章节大纲' : '集纲'}。`,
      workflowDocuments: [],
    }
  })
}
