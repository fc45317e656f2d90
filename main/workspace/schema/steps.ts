import type { SqliteDatabase } from '@main/support/sqlite'
import { ensureDeletedLocalProjectsSchema } from '../tombstones'
import { ensureBaseTables } from './01-base-tables'
import { ensureProjectScopedColumns } from './02-project-scope'
import { ensureProjectColumns } from './03-projects'
import { ensureAppSettingsColumns } from './04-app-settings'
import { ensureWorkspaceSettingsColumns } from './05-workspace-settings'
import { ensureVolumeColumns } from './06-volumes'
import { ensureChapterColumns } from './07-chapters'
import { ensureChapterParallelDocumentSchema } from './08-parallel-documents'
import { ensureWorkflowDocumentColumns } from './09-workflow-documents'
import { ensureCharacterColumns } from './10-characters'
import { ensureSceneFamilyColumns, ensureSceneLocationColumns } from './11-scenes'
import { ensurePropCharacterColumns } from './12-prop-characters'
import { ensureAiRunColumns } from './13-ai-runs'
import { ensureKnowledgeDocumentSchema, ensureReferenceWorkSchema } from './14-knowledge'
import { ensureListOrderColumns } from './15-list-order'
import { ensureFurtherFieldColumns } from './16-further-fields'
import { ensureWorkspaceMutationSchema } from './17-mutation-log'
import { ensureAssetHandoffSchema } from './18-asset-handoff'
import { ensureStoryStateSchema } from './19-story-state'
import { clearStoredApiKeys } from './20-api-keys'
import { ensureProjectIndexes } from './21-project-indexes'
import { ensureAssistantSessionSchema } from './22-assistant-sessions'
import { ensureRemovedImagesSchema } from './23-removed-images'
import { ensureChapterReviewSchema } from './24-reviews'
import { ensureScreenplayArtifactSchema } from './25-screenplay-artifacts'
import { ensureExtractionRunSchema } from './26-extraction-runs'
import { ensureLongTextPublicationSchema } from './27-long-text-publications'
import { ensureStoryboardEmotionSchema } from './28-storyboard-emotions'
import { ensureCloudSyncStateSchema } from './29-cloud-sync-state'
import { ensureCloudAssetSchema } from './30-cloud-assets'
import { ensureTeamAssetLibrarySchema } from './31-team-asset-library'
import { ensureTeamProductionSchema } from './32-team-production'
import { ensureImageInventorySchema } from './33-image-inventory'
import { ensureSyncMarks } from './34-sync-marks'
import { ensureAdaptationDeconstructionSchema } from './35-adaptation-runs'
import { ensureMarketTables } from './36-market'
import { ensureCloudOrphanSchema } from './37-cloud-orphans'
import { ensureCloudAgreementSchema } from './38-cloud-agreement'
import { ensureFeishuCellSchema } from './39-feishu-cells'
import { ensureStoryStateChapters } from './40-story-state-chapters'
import { ensureRenamedCharacters } from './41-renamed-characters'
import { ensureChapterCountIndex } from './42-chapter-counts'
import { ensureRelationshipSteps } from './43-relationship-steps'
import { ensureStoryStateTexts } from './44-story-state-texts'
import { ensureHumanizedSource } from './45-humanized-source'
import { ensureFormerSceneNames } from './46-former-scene-names'
import { ensureFurtherCardMembers } from './47-members-of-cards'
import { ensureUnreadCloudRecordSchema } from './48-unread-cloud-records'
import { ensureInlineImageIndexes } from './49-inline-images'
import { ensureTextDigestSchema } from './50-text-digests'
import { ensureStoryStateReadings } from './51-story-state-readings'
import { ensureVersionIndex } from './52-versions-of-chapters'
import { ensureOverrideIndex } from './53-chapter-overrides'
import { ensureReadTags } from './54-read-tags'
import { bringBackVolumes } from './55-volume-places'
import { ensureOwnTextSchema } from './56-own-texts'
import { ensureStyleRefusalColumn } from './57-style-of-teams'
import { ensureReadTextsOfStates } from './58-read-texts-of-states'
import { ensureOwnHumanizedTexts } from './59-own-humanized-texts'
import { ensurePlanLinks } from './60-plan-links'
import { ensureFormerIds } from './61-former-ids'
import { migrateInlineImagesToAssets } from './backfill-images'
import { migrateFingerprintKnowledgeProjectIds, migrateProjectKnowledgeProjectIds } from './backfill-knowledge'

/** Runs at every open, so it must be safe to repeat. A step that has shipped is never edited: add another. */
type SchemaStep = (db: SqliteDatabase, context: { dataDirectory: string }) => void

/** In the order in which they run; a step stands after those whose columns it reads. */
export const SCHEMA_STEPS: readonly SchemaStep[] = [
  ensureBaseTables,
  ensureProjectScopedColumns,
  ensureProjectColumns,
  ensureAppSettingsColumns,
  ensureWorkspaceSettingsColumns,
  ensureVolumeColumns,
  ensureChapterColumns,
  ensureChapterParallelDocumentSchema,
  ensureWorkflowDocumentColumns,
  ensureCharacterColumns,
  ensureSceneFamilyColumns,
  ensureSceneLocationColumns,
  ensurePropCharacterColumns,
  ensureAiRunColumns,
  ensureKnowledgeDocumentSchema,
  ensureReferenceWorkSchema,
  ensureListOrderColumns,
  ensureFurtherFieldColumns,
  ensureWorkspaceMutationSchema,
  ensureAssetHandoffSchema,
  ensureStoryStateSchema,
  ensureDeletedLocalProjectsSchema,
  clearStoredApiKeys,
  // Fingerprints first: they have a rule of their own, and the general one would take them too.
  migrateFingerprintKnowledgeProjectIds,
  migrateProjectKnowledgeProjectIds,
  migrateInlineImagesToAssets,
  ensureProjectIndexes,
  ensureAssistantSessionSchema,
  ensureRemovedImagesSchema,
  ensureChapterReviewSchema,
  ensureScreenplayArtifactSchema,
  ensureExtractionRunSchema,
  ensureLongTextPublicationSchema,
  ensureStoryboardEmotionSchema,
  ensureCloudSyncStateSchema,
  ensureCloudAssetSchema,
  ensureTeamAssetLibrarySchema,
  ensureTeamProductionSchema,
  ensureImageInventorySchema,
  ensureAdaptationDeconstructionSchema,
  ensureMarketTables,
  ensureCloudOrphanSchema,
  ensureCloudAgreementSchema,
  ensureFeishuCellSchema,
  ensureStoryStateChapters,
  ensureRenamedCharacters,
  ensureChapterCountIndex,
  ensureRelationshipSteps,
  ensureStoryStateTexts,
  ensureHumanizedSource,
  ensureFormerSceneNames,
  ensureFurtherCardMembers,
  ensureUnreadCloudRecordSchema,
  ensureInlineImageIndexes,
  ensureTextDigestSchema,
  ensureStoryStateReadings,
  ensureVersionIndex,
  ensureOverrideIndex,
  ensureReadTags,
  bringBackVolumes,
  ensureOwnTextSchema,
  ensureStyleRefusalColumn,
  ensureReadTextsOfStates,
  ensureOwnHumanizedTexts,
  ensurePlanLinks,
  ensureFormerIds,
  // Always the last: it watches the columns of the other steps.
  ensureSyncMarks,
]

/** Stored as `user_version`. It decides no step; it only tells beforehand that the next open will change the schema. */
export const SCHEMA_VERSION = SCHEMA_STEPS.length
