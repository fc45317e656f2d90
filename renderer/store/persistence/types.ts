import type { Change } from '@shared/changes/types'
import type { PlatformApi } from '@shared/channels'
import type { AppSettingsRecord } from '@shared/channels/workspace'
import type { ChapterRecord } from '@shared/chapters/types'
import type { ChapterMutation } from '@shared/mutations/types'
import type { Works, WorkspacePayload } from '@shared/workspace/types'

export type PersistenceHost = Pick<
  PlatformApi,
  'saveWorkspace' | 'mutateWorkspaceBatch' | 'flushWorkspaceMutations' | 'saveAppSettings' | 'publishWorkspaceSync'
>

/** A save that the host skipped as stale is a failure too: nothing was written. */
export type SaveResult =
  | { success: true; warning?: string; error?: undefined; skipped?: undefined }
  | { success: false; error: string; skipped?: boolean }

export interface PersistenceStatus {
  scheduledPersistAt: number | null
  error: string | null
  pending: boolean
  /** Narrower than `pending`: something that the author made is not stored yet. */
  unsavedWork: boolean
}

/** What the scheduler asks and tells about chapter bodies in storage. */
export interface StoredBodies {
  /** Whether the chapter's body has no text while the stored one has. */
  wouldErase(projectId: string, chapter: ChapterRecord): boolean
  /** Whether the body in memory is one that storage lacks. `known` is the text with which the chapter arrived. */
  isUnsaved(projectId: string, chapter: ChapterRecord, known: string | undefined): boolean
  /** Of the text that storage is known to hold; nothing when none is known. */
  storedFingerprint(projectId: string, chapterId: string): string | undefined
  /** The same, by chapter key, of all chapters whose text in memory is another one. */
  replacedFingerprints(): Record<string, string>
  markWithheld(projectId: string, chapterId: string): void
  markStored(projectId: string, chapterId: string, content: string): void
  /** Storage has joined the body with what others have written, and the page shows that once its author pauses. */
  readJoined(projectId: string, chapterId: string): void
  markSnapshotStored(snapshot: WorkspacePayload): void
}

export interface PersistenceDeps {
  host: PersistenceHost
  /** False until a load has succeeded: what the page holds before is not the user's workspace. */
  canSave(): boolean
  serializeWorkspaceState(): WorkspacePayload
  /** The same without what travels beside the records, which takes as long as the library is large. */
  heldRecords(): WorkspacePayload
  /** Rises with every change that only a snapshot carries. */
  snapshotRevision(): number
  getSettingsSnapshot(): AppSettingsRecord
  findChapter(projectId: string, chapterId: string): ChapterRecord | undefined
  bodies: StoredBodies
  /** In a browser: keeps the text of a queued change until the backend has it. */
  stageChapterDraft(mutation: ChapterMutation): void
  /** In a browser: keeps what could not be saved, or lets go of it. */
  stageRecords(change: Change<Works> | undefined): void
  onStatus(status: PersistenceStatus): void
}
