// What becomes of the members of `platformApi` in a browser. For all that stand in neither list the web edition has
// functions of its own, or `adapter.ts` doesn't compile.
import type { EventMember, PlatformApi, RequestMember } from '@shared/channels'
import type { WebEditionApi } from '@shared/channels/web-edition'

/** What a module gives of them. */
export type WebMembers = Partial<PlatformApi & WebEditionApi>

/**
 * The host's channel of the same name answers these, as an action at `/api/vq-web` and this path. Only for channels whose
 * request names no file of the machine and that open no dialog: everything in the request comes from a web page.
 */
export const HOST_ACTIONS = {
  loadWorkspaceWithBodies: '/workspace',
  saveAppSettings: '/workspace',
  listAiRuns: '/workspace',
  listAssetIds: '/workspace',
  listChapterVersions: '/workspace',
  listOutdated: '/workspace',
  getWorkspaceCloudSyncOverview: '/workspace',
  listWaitingDocuments: '/workspace',
  readUnsharedWork: '/workspace',
  scheduleWorkspaceCloudSync: '/workspace',
  runWorkspaceCloudAutoSync: '/workspace',
  getWorkspaceCloudProjectPreviews: '/workspace',
  importLocalCloudProject: '/workspace',
  pullWorkspaceCloudProject: '/workspace',
  pullWorkspaceCloudChanges: '/workspace',
  resolveWorkspaceCloudConflict: '/workspace',
  resolveWorkspaceCloudProjectConflicts: '/workspace',
  pauseWorkspaceCloudSync: '/workspace',
  resumeWorkspaceCloudSync: '/workspace',
  resetWorkspaceCloudProject: '/workspace',
  restoreWorkspaceCloudProjectHistory: '/workspace',
  archiveWorkspaceCloudProject: '/workspace',
  unarchiveWorkspaceCloudProject: '/workspace',
  getDataWarnings: '/workspace',
  dismissDataWarning: '/workspace',
  answerSkillScript: '/ai',
  withdrawChapterState: '/ai',
  saveCharacterAssetImage: '/assets',
  saveSceneAssetImage: '/assets',
  savePropAssetImage: '/assets',
  saveEpisodeTemporaryAssetImage: '/assets',
  queueWorkspaceImageEntityOperation: '/assets',
  publishWorkspaceImageCandidate: '/assets',
  listRunningImageTasks: '/assets',
  saveAssetImage: '/assets',
  copyProjectAssets: '/assets',
  renderBlockingMapImage: '/assets',
  materializeAssetLibraryMedia: '/assets',
  saveVisualStyleReferenceImage: '/assets',
  deleteVisualStyleReferenceImages: '/assets',
  saveLocalChapterReviewBatch: '/reviews',
  saveLocalChapterReviewCheckpoint: '/reviews',
  deleteLocalChapterReviewCheckpoint: '/reviews',
  updateLocalChapterReviewDiagnostic: '/reviews',
  listAdaptationRunSummaries: '/reviews',
  saveAdaptationRun: '/reviews',
  saveAdaptationCheckpoint: '/reviews',
  updateRemoteProjectSkills: '/skills',
  submitAdaptationDeconstructionCloudPackage: '/corpus',
  downloadAdaptationDeconstructionCloudPackage: '/corpus',
  cancelReferenceNovelBook: '/corpus',
  fetchDeconstructionCloudCatalog: '/corpus',
  submitDeconstructionCloudPackage: '/corpus',
  downloadDeconstructionCloudPackage: '/corpus',
  backUpBeforeImport: '/archives',
  teamProductionWorkItemCreate: '/team-production',
  teamProductionWorkItemUpdate: '/team-production',
  teamProductionLeaseAcquire: '/team-production',
  teamProductionLeaseHeartbeat: '/team-production',
  teamProductionLeaseRelease: '/team-production',
  teamProductionLeaseForceRelease: '/team-production',
  teamProductionDraftSave: '/team-production',
  teamProductionRevisionCreate: '/team-production',
  teamProductionRevisionPublish: '/team-production',
  teamProductionCommentCreate: '/team-production',
  teamProductionCommentUpdate: '/team-production',
  teamProductionFinalReviewCreate: '/team-production',
  teamProductionFinalReviewDecide: '/team-production',
  teamProductionMemberUpdate: '/team-production',
} as const satisfies { readonly [Member in RequestMember]?: `/${string}` }

/** The page learns that only the desktop can do it. */
type DesktopMember =
  | 'readChapterAssetAssociations'
  | 'askWritingModel'
  | 'readCoReadingSource'
  | 'runCoReading'
  | 'writeCoReadingCards'
  | 'scanMarketRank'
  | 'analyzeMarketNovel'
  | 'retryMarketAnalysis'
  | 'getIpMonitorState'
  | 'queryIpReport'
  | 'saveIpMonitorSettings'
  | 'runIpMonitor'
  | 'cancelIpMonitor'
  | 'loginIpMonitor'
  | 'exportIpReport'
  | 'listVqCanvasOrders'
  | 'getVqCanvasStatus'
  | 'bootstrapVqCanvas'
  | 'submitVqCanvasTask'
  | 'getVqCanvasBalance'
  | 'getJimengLocalStatus'
  | 'saveAndValidateJimengLocal'
  | 'validateJimengLocal'
  | 'clearJimengLocal'
  | 'getVqCanvasJimengStatus'
  | 'saveAndValidateVqCanvasJimeng'
  | 'validateVqCanvasJimeng'
  | 'clearVqCanvasJimeng'
  | 'showVqCanvasItemInFolder'
  | 'makeEpisodeStoryboard'
  | 'setZoomFactor'
  | 'readKeptLists'
  | 'writeKeptList'
  | 'confirmFlush'
  | 'checkUpdate'
  | 'getUpdateStatus'
  | 'installUpdate'
  | 'getStorageOverview'
  | 'cleanupStorage'
  | 'openStorageFolder'
  | 'longTextDecomposition'
  | 'decomposition'

/** Any page may listen to the host's events, which arrive over the realtime stream. */
export type OwnMembers = Omit<PlatformApi & WebEditionApi, keyof typeof HOST_ACTIONS | DesktopMember | EventMember>
