import type { EventMember } from '@shared/channels'
import { HOST_EVENTS } from '@shared/channels'
import { isOneOf } from '@shared/values'

/**
 * Says on answers how many times the host has told its pages of changed works, not counting the page's own changes since
 * the last of others. First on every stream it counts all.
 */
export const WORKSPACE_CHANGES = 'x-vq-workspace-changes'

/** Says on every answer how many times in all the host has told of changed works before it. */
export const CHANGES_BEFORE = 'x-vq-changes-before'

/** Tells a page that the last of these changes was its own. */
export const OWN_CHANGE = 'x-vq-own-change'

/** The names under which a browser's stream carries the events of the host. The rest come as messages with a type. */
const STREAM_EVENTS: Record<string, string> = {
  'workspace-patch': 'onWorkspacePatch',
  'workspace-sync': 'onWorkspaceSync',
  'workspace-mutation': 'onWorkspaceMutation',
  'workspace-cloud-sync-status': 'onWorkspaceCloudSyncStatus',
  'cloud-sync-status': 'onWorkspaceCloudSyncStatus',
  'canonical-chapter-sync-status': 'onCanonicalChapterSyncStatus',
  'character-image-task': 'onCharacterImageTaskEvent',
  'decomposition-assets-changed': 'onDecompositionAssetsChanged',
  'ai-stream-event': 'onAiStreamEvent',
  'ai-run-event': 'onAiRunEvent',
  'chapter-state-warnings': 'onChapterStateWarnings',
  'chapter-post-generation-issues': 'onChapterPostGenerationIssues',
  'spiral-progress': 'onSpiralProgress',
  'backfill-state-progress': 'onBackfillStateProgress',
  'asset-extraction-progress': 'onAssetExtractionProgress',
  'long-text-decomposition-progress': 'onLongTextDecompositionProgress',
  'decomposition-progress': 'onDecompositionProgress',
  'feishu-publishing-progress': 'onFeishuPublishingProgress',
  'feishu-asset-import-progress': 'onFeishuAssetImportProgress',
  'character-asset-validation-progress': 'onCharacterAssetValidationProgress',
  'reference-import-progress': 'onReferenceImportProgress',
  'vq-canvas-event': 'onVqCanvasEvent',
  update: 'onUpdateEvent',
  'storage-progress': 'onStorageProgress',
  'market-pipeline-progress': 'onMarketPipelineProgress',
  'deconstruction-cloud-synced': 'onDeconstructionCloudSynced',
  'team-production-event': 'onTeamProductionEvent',
}

export const STREAM_EVENT_NAMES = Object.keys(STREAM_EVENTS)

const nameByMember = new Map(STREAM_EVENT_NAMES.toReversed().map((name) => [STREAM_EVENTS[name], name]))

/** Nothing for an event without a name of its own. */
export const streamEventOf = (member: EventMember): string | undefined => nameByMember.get(member)

/** The listener member that a named event, or the type of a message, is for. */
export function listenerOf(type: string): string | undefined {
  return Object.hasOwn(STREAM_EVENTS, type)
    ? STREAM_EVENTS[type]
    : isOneOf(type, Object.keys(HOST_EVENTS))
      ? type
      : undefined
}
