// The blocks that a split's prompt is made of. Its rules cite them by these names, and whatever answers offline finds
// them by the same.

const NAMES = [
  'storyboard_options',
  'screenplay_dialogue_lock',
  'screenplay_dialogue_reference',
  'project_visual_style',
  'previous_episode',
  'character_context',
  'episode_asset_catalog',
  'project_name_catalog',
  'project_scene_catalog',
  'storyboard_plan',
  'batch_scope',
  'completed_segments',
  'previous_segment_tail',
  'next_segment_head',
  'fixed_states',
  'target_segment',
  'segment_issues',
  'prior_output',
  'plan_feedback',
  'user_request',
  'episode_source',
] as const
type SplitBlockName = (typeof NAMES)[number]

const openingOf = (name: SplitBlockName) => `<${name} readonly="true">`
const closingOf = (name: SplitBlockName) => `</${name}>`

/** Empty for an empty text. */
export function splitBlock(name: SplitBlockName, text: string): string {
  return text && [openingOf(name), text, closingOf(name)].join('\n')
}

/** The text of a block, or the empty text when the prompt has none. */
export function readSplitBlock(prompt: string, name: SplitBlockName): string {
  const opening = openingOf(name)
  const start = prompt.indexOf(opening)
  const end = prompt.indexOf(closingOf(name), start)
  return start < 0 || end < 0 ? '' : prompt.slice(start + opening.length, end).trim()
}

const TAG_LINE = new RegExp(String.raw`^[ \t]*</?(?:${NAMES.join('|')})(?: readonly="true")?>[ \t]*(?:\r?\n|$)`, 'gm')

/** A model may copy the tags of its prompt into its reply. */
export const withoutSplitBlockTags = (text: string) => text.replace(TAG_LINE, '')
