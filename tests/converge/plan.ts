// What an author reads and orders beside the shared records: the plan of a team's drama stays on each machine.

import { isPlaceholderSummary } from '@shared/chapters/outline-summary'
import { unitNumberOf } from '@shared/outline/next-number'
import { episodeOfScenes } from '@shared/text/scene-numbers'
import { isConflictCopy } from '@shared/text/title-marks'
import type { Machine } from './machines'
import type { Work } from './records'

interface Episode {
  title: string
  content: string
  summary: string
  plot: string | null
  place: number | null
}

export function planFaults(studio: Machine, { projectId }: Work): string[] {
  const sql = `SELECT chapter.title, chapter.content, chapter.summary, item.summary AS plot, item.sort_order AS place
    FROM chapters AS chapter LEFT JOIN outline_items AS item
      ON item.project_id = chapter.project_id AND item.id = chapter.outline_item_id
    WHERE chapter.project_id = ? ORDER BY chapter.sort_order`
  const episodes = studio.query<Episode>(sql, projectId).filter((episode) => !isConflictCopy(episode))
  let last = -1
  return episodes.flatMap(({ title, content, summary, plot, place }) => {
    const scenes = episodeOfScenes(content)
    const isBehind = place === null || place >= last
    last = Math.max(last, place ?? last)
    return [
      ...(isBehind ? [] : [`${title} stands elsewhere in the plan`]),
      ...(plot === null || plot === summary || isPlaceholderSummary(summary)
        ? []
        : [`${title}, published with ${summary}, is planned as ${plot}`]),
      ...(scenes === undefined || scenes === unitNumberOf(title) ? [] : [`${title} has the scenes of ${scenes}`]),
    ]
  })
}
