// What becomes of every request of `platformApi` in a browser. The compiler refuses one that stands in no family, and a
// family that has no function for one of its own.
import type { EventMember, PlatformApi, RequestMember } from '@shared/channels'
import type { WebEditionApi } from '@shared/channels/web-edition'

/** The page may listen to every event of the host: it arrives over the realtime stream. */
type WebApi = Omit<PlatformApi, EventMember> & WebEditionApi

/**
 * own: `web/<family>.ts` has a function for it.
 * /path: the host's channel of this name answers it, as an action at `/api/vq-web/path`. Only for channels whose request
 * names no file of the machine and that open no dialog: everything in the request comes from a web page.
 * absent: the page learns that only the desktop can do it.
 */
type FateOf<Member> = Member extends RequestMember ? 'own' | 'absent' | `/${string}` : 'own'

type Fates = { readonly [Member in keyof WebApi]?: FateOf<Member> }

/** Signing in, and what the account may use. */
const account = {
  getDuskmereSession: 'own',
  officialSite: 'own',
  watchSession: 'own',
  saveAllTabs: 'own',
  saveWhenAsked: 'own',
  hasOwnCloud: 'own',
  refreshDuskmereMe: 'own',
  loginDuskmere: 'own',
  logoutDuskmere: 'own',
  setDuskmereScope: 'own',
  fetchDuskmereModels: 'own',
  fetchAnnouncements: 'own',
} as const satisfies Fates

/** Works, chapters and drafts, and what the host tells the page. */
const writing = {
  loadWorkspace: 'own',
  loadWorkspaceWithBodies: '/workspace',
  stageChapterDraft: 'own',
  stageRecords: 'own',
  mutateWorkspaceBatch: 'own',
  flushWorkspaceMutations: 'own',
  saveWorkspace: 'own',
  saveAppSettings: '/workspace',
  publishWorkspaceSync: 'own',
  deleteLocalProject: 'own',
  readChapterFromDb: 'own',
  listAiRuns: '/workspace',
  listAssetIds: '/workspace',
  listChapterVersions: '/workspace',
  listOutdated: '/workspace',
  readChapterVersionFromDb: 'own',
  readChapterAssetAssociations: 'absent',
  commitChapterEdit: 'own',
  getCanonicalChapterSyncStatus: 'own',
  listCanonicalChapterSyncStatuses: 'own',
  syncCanonicalChapterNow: 'own',
  previewCanonicalChapterPublication: 'own',
  publishCanonicalChapters: 'own',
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
  answerSkillScript: '/ai',
  spiralBootstrap: 'own',
  cancelSpiralBootstrap: 'own',
  testAiConnection: 'own',
  fetchModels: 'own',
  fetchImageModels: 'own',
  humanizeTextCloud: 'own',
  readStoryState: 'own',
  withdrawChapterState: '/ai',
  backfillProjectState: 'own',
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
  listRunningImageTasks: '/assets',
  recoverWorkspaceImageTasks: 'own',
  recoverLocalWorkspaceImages: 'own',
  listCloudMediaHistory: 'own',
  downloadCharacterTemplateImage: 'own',
  copyCharacterTemplateImage: 'own',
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
  generateCharacterVoice: 'own',
  uploadCharacterVoice: 'own',
  readCharacterVoice: 'own',
  saveCharacterVoice: 'own',
  restoreCharacterVoice: 'own',
  deleteCharacterVoice: 'own',
} as const satisfies Fates

/** Assistant sessions, reviews, skills, and the library of other works. */
const knowledge = {
  listSessions: 'own',
  loadSession: 'own',
  saveSession: 'own',
  deleteSession: 'own',
  getLocalChapterReview: 'own',
  saveLocalChapterReview: 'own',
  deleteLocalChapterReview: 'own',
  getLocalChapterReviewBatch: 'own',
  getLatestLocalChapterReviewBatch: 'own',
  getLatestLocalDeepChapterReviewBatch: 'own',
  getUnfinishedLocalDeepChapterReviewBatch: 'own',
  getUndecidedLocalDeepChapterReviewBatch: 'own',
  saveLocalChapterReviewBatch: '/reviews',
  getLocalChapterReviewCheckpoint: 'own',
  listLocalChapterReviewCheckpoints: 'own',
  saveLocalChapterReviewCheckpoint: '/reviews',
  deleteLocalChapterReviewCheckpoint: '/reviews',
  updateLocalChapterReviewDiagnostic: '/reviews',
  listScreenplayArtifacts: 'own',
  getScreenplayArtifact: 'own',
  saveScreenplayArtifact: 'own',
  deleteScreenplayArtifact: 'own',
  scanProjectSkills: 'own',
  updateRemoteProjectSkills: '/skills',
  importProjectSkillsPackage: 'own',
  getProjectSkillsContext: 'own',
  listAdaptationRuns: 'own',
  listAdaptationRunSummaries: '/reviews',
  getAdaptationRun: 'own',
  saveAdaptationRun: '/reviews',
  deleteAdaptationRun: 'own',
  listAdaptationCheckpoints: 'own',
  saveAdaptationCheckpoint: '/reviews',
  deleteAdaptationCheckpoints: 'own',
  submitAdaptationDeconstructionCloudPackage: '/corpus',
  downloadAdaptationDeconstructionCloudPackage: '/corpus',
  pickReferenceNovelFiles: 'own',
  importReferenceNovel: 'own',
  importReferenceNovelBatch: 'own',
  importReferenceEpisodeOutline: 'own',
  cancelReferenceNovelBook: '/corpus',
  readReferenceNovelText: 'own',
  fetchDeconstructionCloudCatalog: '/corpus',
  submitDeconstructionCloudPackage: '/corpus',
  downloadDeconstructionCloudPackage: '/corpus',
  downloadDeconstructionOriginal: 'own',
  deleteDeconstructionCloudBook: 'own',
} as const satisfies Fates

/** Files that leave the studio or come into it. */
const archives = {
  exportProjectArchive: 'own',
  inspectProjectArchive: 'own',
  importProjectArchive: 'own',
  exportJson: 'own',
  importJson: 'own',
  backUpBeforeImport: '/archives',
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
} as const satisfies Fates

/** The team cloud, its production board, Feishu, the market, and the service that watches videos. */
const services = {
  getWorkspaceCloudSyncOverview: '/workspace',
  getWorkspaceCloudSyncLogs: 'own',
  listWaitingDocuments: '/workspace',
  readUnsharedWork: '/workspace',
  getWorkspaceCloudConflicts: 'own',
  scheduleWorkspaceCloudSync: '/workspace',
  runWorkspaceCloudAutoSync: '/workspace',
  getWorkspaceCloudProjectPreviews: '/workspace',
  importLocalCloudProject: '/workspace',
  pullWorkspaceCloudProject: '/workspace',
  pullWorkspaceCloudChanges: '/workspace',
  pushWorkspaceCloudPatches: 'own',
  resolveWorkspaceCloudConflict: '/workspace',
  resolveWorkspaceCloudProjectConflicts: '/workspace',
  pauseWorkspaceCloudSync: '/workspace',
  resumeWorkspaceCloudSync: '/workspace',
  resetWorkspaceCloudProject: '/workspace',
  getWorkspaceCloudProjectHistories: 'own',
  restoreWorkspaceCloudProjectHistory: '/workspace',
  archiveWorkspaceCloudProject: '/workspace',
  unarchiveWorkspaceCloudProject: '/workspace',
  teamProductionBoard: 'own',
  teamProductionWorkItemCreate: '/team-production',
  teamProductionWorkItemUpdate: '/team-production',
  teamProductionLeaseAcquire: '/team-production',
  teamProductionLeaseHeartbeat: '/team-production',
  teamProductionLeaseRelease: '/team-production',
  teamProductionLeaseForceRelease: '/team-production',
  teamProductionDraftSave: '/team-production',
  teamProductionRevisionCreate: '/team-production',
  teamProductionRevisionPublish: '/team-production',
  teamProductionComments: 'own',
  teamProductionCommentCreate: '/team-production',
  teamProductionCommentUpdate: '/team-production',
  teamProductionFinalReviewCreate: '/team-production',
  teamProductionFinalReviewDecide: '/team-production',
  teamProductionMembers: 'own',
  teamProductionMemberUpdate: '/team-production',
  getFeishuAuthSession: 'own',
  startFeishuAuth: 'own',
  getFeishuAuthResult: 'own',
  logoutFeishuAuth: 'own',
  getFeishuPublishingStatus: 'own',
  bindFeishuPublishingBase: 'own',
  unbindFeishuPublishingBase: 'own',
  publishFeishuGraphAssets: 'own',
  importFeishuAssets: 'own',
  pickVideoFiles: 'own',
  createVideoAnalysisUploads: 'own',
  listVideoAnalysisArchives: 'own',
  createVideoAnalysisArchive: 'own',
  renameVideoAnalysisArchive: 'own',
  deleteVideoAnalysisArchive: 'own',
  submitVideoAnalysisJobs: 'own',
  listVideoAnalysisJobs: 'own',
  cancelVideoAnalysisJob: 'own',
  scanMarketRank: 'absent',
  analyzeMarketNovel: 'absent',
  retryMarketAnalysis: 'absent',
  listMarketNovels: 'own',
  getMarketNovelDetail: 'own',
  fetchFanqieTrends: 'own',
  getIpMonitorState: 'absent',
  queryIpReport: 'absent',
  saveIpMonitorSettings: 'absent',
  runIpMonitor: 'absent',
  cancelIpMonitor: 'absent',
  loginIpMonitor: 'absent',
  exportIpReport: 'absent',
} as const satisfies Fates

/** Storyboards, and the canvas that shows them. */
const storyboards = {
  openVqCanvas: 'own',
  reserveCanvasWindow: 'own',
  closeVqCanvas: 'own',
  injectVqCanvasStoryboard: 'own',
  readCloudCanvas: 'own',
  uploadJobMedium: 'own',
  claimExternalJob: 'own',
  readExternalJob: 'own',
  listVqCanvasOrders: 'absent',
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
  makeEpisodeStoryboard: 'absent',
  listStoryboards: 'own',
  getStoryboard: 'own',
  mutateStoryboard: 'own',
} as const satisfies Fates

/** The page itself, and what needs the author's own machine. */
const shell = {
  openExternalUrl: 'own',
  reportRendererError: 'own',
  recordPerformanceEvents: 'own',
  setZoomFactor: 'absent',
  readKeptLists: 'absent',
  writeKeptList: 'absent',
  confirmFlush: 'absent',
  getDataWarnings: '/workspace',
  dismissDataWarning: '/workspace',
  checkUpdate: 'absent',
  getUpdateStatus: 'absent',
  installUpdate: 'absent',
  getStorageOverview: 'absent',
  cleanupStorage: 'absent',
  openStorageFolder: 'absent',
  longTextDecomposition: 'absent',
  decomposition: 'absent',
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
