import type { ScreenplayArtifact } from '@shared/ai/screenplay-artifacts'
import type { CloudCanvas } from '@shared/canvas/cloud-canvas'
import type { CanvasChapterScope } from '@shared/canvas/scope-storage'
import type { Change } from '../changes/types'
import type { PublicSession } from '../cloud/types'
import type { CoReadingMutation, CoReadingOverview, CoReadingTask } from '../co-reading/types'
import type { EpisodeCloudImageChange } from '../images/types'
import type { ChapterMutation } from '../mutations/types'
import type { StoryboardMutation, StoryboardOverview, StoryboardTask } from '../storyboard-tasks/types'
import type { ArchiveMigrationSpace, ArchiveMigrationTask, LegacyImportState } from '../web-edition/archive-migration'
import type { ExternalJobClaim, ExternalJobNode, ExternalJobState, JobMedium } from '../web-edition/external-jobs'
import type { Works } from '../workspace/types'
import type { Envelope } from './define'

/** Of a service whose tasks outlive the page that has started them. */
export type TaskAnswer<Result> =
  | { success: true; result: Result }
  | {
      success: false
      error: string
      /** The change may have been made. */
      unknown?: boolean
      /** The account can no longer see the work, or nobody is signed in. */
      accessLost?: boolean
    }

/** The maker's official site has a sign-in of its own, which the studio follows. */
export interface OfficialSite {
  /** Leads back to the page at the address that it was opened with. */
  loginAddress: string
  /** With nobody signed in the page leaves for the login. Rejects when the site does not tell. */
  readSession(): Promise<PublicSession | null>
}

/**
 * A project archive on its way into a browser's works. A space is good for as long as the account is the one that has
 * listed it. All but the two that ask for a state throw a sentence for the author.
 */
interface ArchiveMigrationApi {
  listArchiveMigrations(space?: ArchiveMigrationSpace): Promise<ArchiveMigrationSpace>
  isArchiveMigrationSpaceCurrent(space: ArchiveMigrationSpace): boolean
  onArchiveMigrationSessionReset(listener: () => void): () => void
  uploadArchiveMigration(
    space: ArchiveMigrationSpace,
    file: File,
    modules: readonly string[],
    signal: AbortSignal,
    onProgress: (sentBytes: number, totalBytes: number) => void,
  ): Promise<ArchiveMigrationTask>
  commitArchiveMigration(
    space: ArchiveMigrationSpace,
    uploadId: string,
    previewHash: string,
  ): Promise<ArchiveMigrationTask>
  cancelArchiveMigration(space: ArchiveMigrationSpace, uploadId: string): Promise<void>
  /** `retryUncertain` sends an import again whose answer was lost. */
  importLegacyWebArchive(
    space: ArchiveMigrationSpace,
    file: File,
    options?: { retryUncertain?: boolean },
  ): Promise<{ projectId: string; receiptPersisted: boolean }>
  getLegacyWebArchiveImportState(space: ArchiveMigrationSpace): LegacyImportState
  /** Both answer whether the browser has forgotten the import. */
  resolveLegacyWebArchiveImportUncertain(space: ArchiveMigrationSpace, hasNoProject: boolean): Promise<boolean>
  acknowledgeLegacyWebArchiveImportSucceeded(space: ArchiveMigrationSpace, projectId: string): Promise<boolean>
}

/** What only the browser edition has. On the desktop these members read as absent. */
export interface WebEditionApi extends ArchiveMigrationApi {
  platform: 'web'
  /** Only there. */
  officialSite: OfficialSite | undefined
  /** Tells when this browser has come to another account, organization or team than the page. */
  watchSession(sessionOfPage: () => Promise<PublicSession | null>, onOther: () => void): () => void
  /** Has all tabs of the browser save, as long as the account and the team are the old ones. */
  saveAllTabs(): Promise<void>
  /** How this tab does that when one asks. Answers how to stop. */
  saveWhenAsked(save: () => Promise<unknown>): () => void
  /** Puts the text of a change aside in the browser, before that is sent. Settles when it is written. */
  stageChapterDraft(mutation: ChapterMutation): Promise<void>
  /** Puts records aside that could not be saved, until the next load; without any, those before are let go of. */
  stageRecords(change: Change<Works> | undefined): void
  /** The work that requests without one of their own are made for. */
  setBillingProject(project: { projectId: string; projectName: string }): void
  fetchAnnouncements(): Promise<{ success: boolean; data: unknown[]; error?: string }>
  /** Both throw, and leave it to the store to check what they answer. */
  getEpisodeCloudImages(projectId: string, chapterId: string): Promise<unknown>
  changeEpisodeCloudImage(projectId: string, chapterId: string, change: EpisodeCloudImageChange): Promise<unknown>
  /** Null when the project has no such artifact. */
  getScreenplayArtifact(projectId: string, artifactId: string): Promise<Envelope<{ result: ScreenplayArtifact | null }>>
  /** In the click itself: a moment later the browser opens none. Answers how to let go of it unused. */
  reserveCanvasWindow(): () => void
  /** For the canvas page itself. */
  readCloudCanvas(
    scope: CanvasChapterScope,
  ): Promise<{ success: true; result: CloudCanvas } | { success: false; error: string; isSignedOut?: boolean }>
  /** For jobs of the canvas page on the author's own machine. All three throw a sentence for the author. */
  uploadJobMedium(projectId: string, file: File): Promise<JobMedium>
  /** A node's open job is claimed anew, and whoever had it before stops. */
  claimExternalJob(node: ExternalJobNode): Promise<ExternalJobClaim>
  /** Null when the node never had one. */
  readExternalJob(projectId: string, nodeId: string): Promise<ExternalJobState | null>
  listStoryboards(projectId: string, chapterId: string): Promise<TaskAnswer<StoryboardOverview>>
  getStoryboard(projectId: string, chapterId: string, taskId: string): Promise<TaskAnswer<StoryboardTask>>
  mutateStoryboard(mutation: StoryboardMutation): Promise<TaskAnswer<StoryboardTask>>
  listCoReading(projectId: string): Promise<TaskAnswer<CoReadingOverview>>
  getCoReading(projectId: string, taskId: string): Promise<TaskAnswer<CoReadingTask>>
  mutateCoReading(mutation: CoReadingMutation): Promise<TaskAnswer<CoReadingTask>>
}
