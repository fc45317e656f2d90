import type { AiTaskKind } from './task-kinds'
import type { AiTaskContext } from './types'

const OUTPUT_CAPS: Partial<Record<AiTaskKind, number>> = {
  'project-bootstrap': 1500,
  'chapter-analysis': 1200,
  'fulltext-character-extract': 1200,
  'fulltext-scene-extract': 1200,
  'reference-style-chunk': 1200,
  'reference-style-analysis': 1200,
  'inspiration-pack': 1200,
  'plot-thread-detect': 1200,
  'outline-batch': 1200,
  'outline-chain': 1200,
  'workflow-documents': 1200,
  'chapter-scene-plan': 400,
  'chapter-first-draft': 4000,
  'global-assistant': 1400,
  'global-assistant-proposal': 1800,
  'worldview-entry': 700,
  'character-card': 700,
  'character-appearance': 700,
  'scene-visual-description': 700,
  'outline-item': 700,
}

/** The output cap, in tokens, of a kind whose handler names none. Without one, the line's own default applies. */
export function resolveMaxTokens({
  task,
  context,
}: {
  task?: AiTaskKind
  context?: AiTaskContext
}): number | undefined {
  if (task !== 'chapter-assistant') return task && OUTPUT_CAPS[task]
  if (context?.responseLength === 'short') return 500
  return context?.responseLength === 'long' ? 1400 : 900
}
