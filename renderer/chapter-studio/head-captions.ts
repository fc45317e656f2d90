import type { ProjectKind } from '@shared/projects/types'

type HeadButton = 'draft' | 'tasks' | 'humanize' | 'split' | 'director' | 'production' | 'canvas' | 'history'

/** As far as the room goes, the first ones first. */
const ORDER: Record<ProjectKind, readonly HeadButton[]> = {
  novel: ['draft', 'tasks', 'humanize', 'history'],
  'short-drama': ['split', 'production', 'draft', 'director', 'canvas', 'tasks', 'humanize', 'history'],
}
/** What the head needs without any caption, and for a title of which something can be read. */
const BARE = { novel: 312, 'short-drama': 452 }
const TITLE = { novel: 140, 'short-drama': 24 }
const CAPTION = 62
/** Below this only a character or two of the title would be left. */
const READABLE_TITLE = 48

/** Which buttons over the text bear their names on a page of this width. */
export function headCaptions(kind: ProjectKind, pageWidth: number) {
  const room = pageWidth - BARE[kind]
  const count = Math.max(0, Math.floor((room - TITLE[kind]) / CAPTION))
  const named = ORDER[kind].slice(0, count)
  return {
    has: (button: HeadButton) => named.includes(button),
    hasAll: named.length === ORDER[kind].length,
    hasTitle: kind === 'novel' || room - named.length * CAPTION >= READABLE_TITLE,
  }
}
