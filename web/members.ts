// What becomes of every member of `platformApi` in a browser. The compiler refuses one that stands in no family, and a
// family that has no function for one of its own.
import type { EventMember, PlatformApi, RequestMember } from '@shared/channels'
import type { WebEditionApi } from '@shared/channels/web-edition'

type WebApi = PlatformApi & WebEditionApi

/**
 * own: `web/<family>.ts` has a function for it.
 * /path: the host's channel of this name answers it, as an action at `/api/vq-web/path`. Only for channels whose request
 * names no file of the machine and that open no dialog: everything in the request comes from a web page.
 * event: the page may listen; what the host sends arrives over the realtime stream.
 * absent: the page learns that only the desktop can do it.
 */
type FateOf<Member> = Member extends EventMember
  ? 'event'
  : Member extends RequestMember
    ? 'own' | 'absent' | `/${string}`
    : 'own'

type Fates = { readonly [Member in keyof WebApi]?: FateOf<Member> }

/** Signing in, and what the account may use. */
const account = {
  getDuskmereSession: 'own',
  hasOwnCloud: 'own',
  refreshDuskmereMe: 'own',
  loginDuskmere: 'own',
  logoutDuskmere: 'own',
  setDuskmereScope: 'own',
  fetchDuskmereModels: 'own',
  fetchAnnouncements: 'own',
  onSignedOut: 'event',
} as const satisfies Fates

/** Works, chapters and drafts, and what the host tells the page. */
const writing = {
  loadWorkspace: 'own',
  loadWorkspaceWithBodies: '/workspace',
  stageChapterDraft: 'own',
  mutateWorkspaceBatch: 'own',
  flushWorkspaceMutations: 'own',
  saveWorkspace: 'own',
  saveAppSettings: '/workspace',
  publishWorkspaceSync: 'own',
  deleteLocalProject: '/workspace',
  readChapterFromDb: 'own',
  readChapterVersionFromDb: 'own',
  readChapterAssetAssociations: 'absent',
  onWorkspaceMutation: 'event',
  onWorkspaceSync: 'event',
  onWorkspacePatch: 'event',
  commitChapterEdit: 'own',
  getCanonicalChapterSyncStatus: 'own',
  listCanonicalChapterSyncStatuses: 'own',
  syncCanonicalChapterNow: 'own',
  previewCanonicalChapterPublication: 'own',
  publishCanonicalChapters: 'own',
  onCanonicalChapterSyncStatus: 'event',
  startWorkspaceCloudRealtime: 'own',
  stopWorkspaceCloudRealtime: 'own',
} as const satisfies Fates

/** Tasks of the AI and their streams, story state and emotion profiles. */
const ai = {
  setBillingProject: 'own',
  generateAi: 'own',
  askWritingModel: 'absent',
  cancelAiTask: 'own',
  startAiStream: 'own',
  startAiAgentStream: 'own',
  stopAiStream: 'own',
  spiralBootstrap: 'own',
  cancelSpiralBootstrap: 'own',
  testAiConnection: 'own',
  fetchModels: 'own',
  fetchImageModels: 'own',
  saveScreenplayArtifact: '/reviews',
  onImageTaskAccepted: 'event',
  onAiStreamEvent: 'event',
  onSpiralProgress: 'event',
  onAiRunEvent: 'event',
  humanizeTextCloud: 'own',
  readStoryState: 'own',
  backfillProjectState: 'own',
  onBackfillStateProgress: 'event',
  onChapterStateWarnings: 'event',
  onChapterPostGenerationIssues: 'event',
  listStoryboardEmotionProfiles: 'own',
  saveStoryboardEmotionProfiles: 'own',
  invalidateStoryboardEmotionProfiles: 'own',
  retryStoryboardEmotionProfiles: 'own',
} as const satisfies Fates

/** Pictures, voices and their files. */
const media = {
  generateImage: 'own',
  generateCharacterAssetImage: 'own',
  generateSceneAssetImage: 'own',
  generatePropAssetImage: 'own',
  generateCharacterImageBackground: 'own',
  upscaleSceneAssetImage: 'own',
  editGraphAssetImage: 'own',
  saveCharacterAssetImage: '/assets',
  saveSceneAssetImage: '/assets',
  savePropAssetImage: '/assets',
  saveEpisodeTemporaryAssetImage: '/assets',
  queueWorkspaceImageEntityOperation: '/assets',
  listWorkspaceImagePublicationStatuses: 'own',
  publishWorkspaceImageCandidate: '/assets',
  recoverWorkspaceImageTasks: 'own',
  recoverLocalWorkspaceImages: 'own',
  listCloudMediaHistory: 'own',
  downloadCharacterTemplateImage: 'own',
  copyCharacterTemplateImage: 'own',
  onCharacterImageTaskEvent: 'event',
  getEpisodeCloudImages: 'own',
  changeEpisodeCloudImage: 'own',
  pickCoverImage: 'own',
  saveAssetImage: '/assets',
  copyProjectAssets: '/assets',
  readAssetImage: 'own',
  saveCoverImage: 'own',
  renderAnnotatedAssetImage: 'own',
  renderBlockingMapImage: '/assets',
  getWorkspaceCloudAssetLibrarySnapshot: 'own',
  materializeAssetLibraryMedia: '/assets',
  saveVisualStyleReferenceImage: '/assets',
  analyzeVisualStyleReferences: 'own',
  deleteVisualStyleReferenceImages: '/assets',
  extractSceneColorPalettePrompt: 'own',
  validateCharacterAssets: 'own',
  validateAllCharacterAssets: 'own',
  onCharacterAssetValidationProgress: 'event',
  generateCharacterVoice: 'own',
  uploadCharacterVoice: 'own',
  readCharacterVoice: 'own',
  saveCharacterVoice: 'own',
  restoreCharacterVoice: 'own',
  deleteCharacterVoice: 'own',
} as const satisfies Fates

/** Assistant sessions, reviews, skills, and the library of other works. */
const knowledge = {
  listSessions: '/sessions',
  loadSession: '/sessions',
  saveSession: '/sessions',
  deleteSession: '/sessions',
  getLocalChapterReview: '/reviews',
  saveLocalChapterReview: '/reviews',
  deleteLocalChapterReview: '/reviews',
  getLocalChapterReviewBatch: '/reviews',
  getLatestLocalChapterReviewBatch: '/reviews',
  getLatestLocalDeepChapterReviewBatch: '/reviews',
  saveLocalChapterReviewBatch: '/reviews',
  getLocalChapterReviewCheckpoint: '/reviews',
  listLocalChapterReviewCheckpoints: '/reviews',
  saveLocalChapterReviewCheckpoint: '/reviews',
  deleteLocalChapterReviewCheckpoint: '/reviews',
  updateLocalChapterReviewDiagnostic: '/reviews',
  listScreenplayArtifacts: '/reviews',
  deleteScreenplayArtifact: '/reviews',
  scanProjectSkills: '/skills',
  updateRemoteProjectSkills: '/skills',
  importProjectSkillsPackage: 'absent',
  getProjectSkillsContext: '/skills',
  listAdaptationRuns: '/reviews',
  listAdaptationRunSummaries: '/reviews',
  getAdaptationRun: '/reviews',
  saveAdaptationRun: '/reviews',
  deleteAdaptationRun: '/reviews',
  listAdaptationCheckpoints: '/reviews',
  saveAdaptationCheckpoint: '/reviews',
  deleteAdaptationCheckpoints: '/reviews',
  submitAdaptationDeconstructionCloudPackage: '/corpus',
  downloadAdaptationDeconstructionCloudPackage: '/corpus',
  pickReferenceNovelFiles: 'absent',
  importReferenceNovel: 'absent',
  importReferenceNovelBatch: 'absent',
  importReferenceEpisodeOutline: 'absent',
  cancelReferenceNovelBook: '/corpus',
  readReferenceNovelText: '/corpus',
  onReferenceImportProgress: 'event',
  fetchDeconstructionCloudCatalog: '/corpus',
  submitDeconstructionCloudPackage: '/corpus',
  downloadDeconstructionCloudPackage: '/corpus',
  downloadDeconstructionOriginal: 'absent',
  deleteDeconstructionCloudBook: '/corpus',
} as const satisfies Fates

/** Files that leave the studio or come into it. */
const archives = {
  exportProjectArchive: 'own',
  inspectProjectArchive: 'own',
  importProjectArchive: 'own',
  exportJson: 'own',
  importJson: 'own',
  importChapterText: 'own',
  importOutlineText: 'own',
  exportText: 'own',
  exportChapterTxt: 'own',
  exportChapterDocx: 'own',
  exportPerformanceDiagnostics: 'own',
  exportAiRunLogs: 'own',
  exportImages: 'own',
  exportCharacterAssets: 'own',
  listArchiveMigrations: 'own',
  isArchiveMigrationSpaceCurrent: 'own',
  onArchiveMigrationSessionReset: 'own',
  uploadArchiveMigration: 'own',
  commitArchiveMigration: 'own',
  cancelArchiveMigration: 'own',
  importLegacyWebArchive: 'own',
  getLegacyWebArchiveImportState: 'own',
  resolveLegacyWebArchiveImportUncertain: 'own',
  acknowledgeLegacyWebArchiveImportSucceeded: 'own',
} as const satisfies Fates

/** Characters, scenes and props out of the text. */
const extraction = {
  assetExtraction: 'own',
  readCoReadingSource: 'absent',
  runCoReading: 'absent',
  writeCoReadingCards: 'absent',
  listCoReading: 'own',
  getCoReading: 'own',
  mutateCoReading: 'own',
  onAssetExtractionProgress: 'event',
} as const satisfies Fates

/** The team cloud, its production board, Feishu, the market, and the service that watches videos. */
const services = {
  getWorkspaceCloudSyncOverview: '/workspace',
  getWorkspaceCloudSyncLogs: '/workspace',
  getWorkspaceCloudConflicts: '/workspace',
  scheduleWorkspaceCloudSync: '/workspace',
  runWorkspaceCloudAutoSync: '/workspace',
  getWorkspaceCloudProjectPreviews: '/workspace',
  importLocalCloudProject: '/workspace',
  pullWorkspaceCloudProject: '/workspace',
  pullWorkspaceCloudChanges: '/workspace',
  pushWorkspaceCloudPatches: '/workspace',
  resolveWorkspaceCloudConflict: '/workspace',
  resolveWorkspaceCloudProjectConflicts: '/workspace',
  pauseWorkspaceCloudSync: '/workspace',
  resumeWorkspaceCloudSync: '/workspace',
  resetWorkspaceCloudProject: '/workspace',
  getWorkspaceCloudProjectHistories: '/workspace',
  restoreWorkspaceCloudProjectHistory: '/workspace',
  archiveWorkspaceCloudProject: '/workspace',
  unarchiveWorkspaceCloudProject: '/workspace',
  onWorkspaceCloudSyncStatus: 'event',
  teamProductionBoard: '/team-production',
  teamProductionWorkItemCreate: '/team-production',
  teamProductionWorkItemUpdate: '/team-production',
  teamProductionLeaseAcquire: '/team-production',
  teamProductionLeaseHeartbeat: '/team-production',
  teamProductionLeaseRelease: '/team-production',
  teamProductionLeaseForceRelease: '/team-production',
  teamProductionDraftSave: '/team-production',
  teamProductionRevisionCreate: '/team-production',
  teamProductionRevisionPublish: '/team-production',
  teamProductionComments: '/team-production',
  teamProductionCommentCreate: '/team-production',
  teamProductionCommentUpdate: '/team-production',
  teamProductionFinalReviewCreate: '/team-production',
  teamProductionFinalReviewDecide: '/team-production',
  teamProductionMembers: '/team-production',
  teamProductionMemberUpdate: '/team-production',
  onTeamProductionEvent: 'event',
  getFeishuAuthSession: 'absent',
  startFeishuAuth: 'absent',
  getFeishuAuthResult: 'absent',
  logoutFeishuAuth: 'absent',
  getFeishuPublishingStatus: 'absent',
  bindFeishuPublishingBase: 'absent',
  unbindFeishuPublishingBase: 'absent',
  publishFeishuGraphAssets: 'absent',
  importFeishuAssets: 'absent',
  onFeishuPublishingProgress: 'event',
  onFeishuAssetImportProgress: 'event',
  pickVideoFiles: 'absent',
  createVideoAnalysisUploads: 'absent',
  listVideoAnalysisArchives: 'absent',
  createVideoAnalysisArchive: 'absent',
  renameVideoAnalysisArchive: 'absent',
  deleteVideoAnalysisArchive: 'absent',
  submitVideoAnalysisJobs: 'absent',
  listVideoAnalysisJobs: 'absent',
  cancelVideoAnalysisJob: 'absent',
  scanMarketRank: 'absent',
  analyzeMarketNovel: 'absent',
  retryMarketAnalysis: 'absent',
  listMarketNovels: 'absent',
  getMarketNovelDetail: 'absent',
  onMarketPipelineProgress: 'event',
  fetchFanqieTrends: 'absent',
  getIpMonitorState: 'absent',
  queryIpReport: 'absent',
  saveIpMonitorSettings: 'absent',
  runIpMonitor: 'absent',
  cancelIpMonitor: 'absent',
  loginIpMonitor: 'absent',
  exportIpReport: 'absent',
  onIpMonitorProgress: 'event',
} as const satisfies Fates

/** Storyboards, and the canvas that shows them. */
const storyboards = {
  openVqCanvas: 'absent',
  closeVqCanvas: 'absent',
  injectVqCanvasStoryboard: 'absent',
  getVqCanvasStatus: 'absent',
  bootstrapVqCanvas: 'absent',
  submitVqCanvasTask: 'absent',
  getVqCanvasBalance: 'absent',
  getJimengLocalStatus: 'absent',
  saveAndValidateJimengLocal: 'absent',
  validateJimengLocal: 'absent',
  clearJimengLocal: 'absent',
  getVqCanvasJimengStatus: 'absent',
  saveAndValidateVqCanvasJimeng: 'absent',
  validateVqCanvasJimeng: 'absent',
  clearVqCanvasJimeng: 'absent',
  showVqCanvasItemInFolder: 'absent',
  onVqCanvasEvent: 'event',
  importCanvasStoryboard: 'own',
  makeEpisodeStoryboard: 'absent',
  listStoryboards: 'own',
  getStoryboard: 'own',
  mutateStoryboard: 'own',
  onEpisodeStoryboardProgress: 'event',
} as const satisfies Fates

/** The page itself, and what needs the author's own machine. */
const shell = {
  openExternalUrl: 'own',
  reportRendererError: 'own',
  recordPerformanceEvents: 'own',
  setZoomFactor: 'absent',
  confirmFlush: 'absent',
  onFlushRequest: 'event',
  getDataWarnings: 'absent',
  checkUpdate: 'absent',
  getUpdateStatus: 'absent',
  installUpdate: 'absent',
  onDataWarnings: 'event',
  onUpdateEvent: 'event',
  getStorageOverview: 'absent',
  cleanupStorage: 'absent',
  openStorageFolder: 'absent',
  onStorageProgress: 'event',
  longTextDecomposition: 'absent',
  onLongTextDecompositionProgress: 'event',
  decomposition: 'absent',
  onDecompositionProgress: 'event',
  onDecompositionAssetsChanged: 'event',
} as const satisfies Fates

/** The page tells by it that it is in a browser. */
const platform = { platform: 'own' } as const satisfies Fates

const FAMILIES = { account, writing, ai, media, knowledge, archives, extraction, storyboards, services, shell }

export const WEB_MEMBERS: { readonly [Member in keyof WebApi]: FateOf<Member> } = {
  ...platform,
  ...account,
  ...writing,
  ...ai,
  ...media,
  ...knowledge,
  ...archives,
  ...extraction,
  ...storyboards,
  ...services,
  ...shell,
}

export type Family = keyof typeof FAMILIES

type OwnMember<F extends Family> = {
  [Member in keyof (typeof FAMILIES)[F]]: (typeof FAMILIES)[F][Member] extends 'own' ? Member : never
}[keyof (typeof FAMILIES)[F]]

/** What the module of a family has to provide. */
export type MembersOf<F extends Family> = Pick<WebApi, OwnMember<F> & keyof WebApi>

/** Which channels a path may reach. */
export function actionsOf(path: string): ReadonlySet<string> {
  return new Set(Object.entries(WEB_MEMBERS).flatMap(([member, fate]) => (fate === path ? [member] : [])))
}
