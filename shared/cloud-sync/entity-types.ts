import { IMAGE_ENTITY_TYPES } from '../images/types'

export const STORY_STATE_TYPES = [
  'story_character_state',
  'story_foreshadowing',
  'story_relationship',
  'story_timeline',
  'story_world_rule',
  'story_countdown_clock',
] as const

/** What this build synchronizes; a cloud must know each of them. */
export const WORKSPACE_CLOUD_SYNC_ENTITY_TYPES = [
  'project',
  'worldview_entry',
  'character',
  'organization',
  'character_relationship',
  'organization_membership',
  'scene_family',
  'scene_location',
  'prop_item',
  'inspiration_entry',
  'outline_volume',
  'outline_item',
  'chapter',
  'chapter_asset_association',
  'chapter_version',
  'chapter_parallel_document',
  'assistant_session',
  'workflow_document',
  'plot_thread',
  'visual_style_profile',
  'fusion_workspace',
  'reference_work',
  'knowledge_document',
  'asset',
  ...STORY_STATE_TYPES,
] as const
export type SyncedEntityType = (typeof WORKSPACE_CLOUD_SYNC_ENTITY_TYPES)[number]

export interface EntityTarget {
  entityType: string
  entityId: string
}

/** The cloud has them; here they are neither built nor stored. */
const IMAGE_TASK_TYPES = ['character_image_task', 'scene_image_task', 'prop_image_task']

/** What a team project synchronizes by itself, as soon as it changes. */
export const AUTOMATIC_TEAM_GRAPH_TYPES: readonly string[] = [...IMAGE_ENTITY_TYPES, 'asset']

/** Types whose image lists change by operations of their own. */
export const isAutomaticTeamGraphParentEntityType = (type: string): boolean =>
  IMAGE_ENTITY_TYPES.some((parent) => parent === type)

export const isAutomaticTeamGraphEntityType = (type: string): boolean => AUTOMATIC_TEAM_GRAPH_TYPES.includes(type)

/**
 * What travels beside a team's graph, each in patches of its own: a cloud that does not take them yet refuses the whole
 * patch.
 */
export const TYPES_BESIDE_TEAM_GRAPH: readonly string[] = [
  'chapter_asset_association',
  'visual_style_profile',
] satisfies SyncedEntityType[]

/** What a patch of scope "graph-assets" may hold. */
export const isTeamGraphEntityType = (type: string): boolean =>
  isAutomaticTeamGraphEntityType(type) || TYPES_BESIDE_TEAM_GRAPH.includes(type)

/** What a patch of scope "canonical-chapter" may hold. */
export const isTeamCanonicalChapterEntityType = (type: string): boolean => type === 'chapter'

/** Text of a team project that travels only when somebody publishes it; local edits outlive a conflict as drafts. */
export const isTeamExplicitFormalTextEntityType = (type: string): boolean => !isTeamGraphEntityType(type)

/** Whether a local change leaves a mark to be sent. Elsewhere a missing record without a tombstone was never deleted. */
export function leavesSyncMark(ownerType: string, type: string): boolean {
  if (ownerType !== 'team') return !IMAGE_TASK_TYPES.includes(type)
  return isTeamGraphEntityType(type) || isTeamCanonicalChapterEntityType(type)
}

/** The chapter of an association has the same id; the cloud takes the one only after the other. */
export function isAutomaticWorkspacePatchBlockedByTeamChapterDependency(
  entity: EntityTarget,
  options: { excludeChapters: boolean; publishedChapterIds: ReadonlySet<string> },
): boolean {
  const isAssociation = entity.entityType === 'chapter_asset_association'
  return isAssociation && options.excludeChapters && !options.publishedChapterIds.has(entity.entityId)
}

/** Selects one record within a project. */
export const entityKey = ({ entityType, entityId }: EntityTarget): string => `${entityType}:${entityId}`
