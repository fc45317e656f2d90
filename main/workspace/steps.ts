// The doors through which other subjects take part in a load, a save, the reading of files and the deletion of a project.
import { logError } from '@main/support/log-error'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { TeamPublication } from '@shared/assets/requests'
import type { ChapterVersionRecord } from '@shared/chapters/types'
import type { WorkspaceMutation } from '@shared/mutations/types'
import type { ExplicitCloudDelete, OverwrittenText, WorkspacePayload } from '@shared/workspace/types'
import type { RemovedImages } from './image-protection'
import type { RowWrite } from './snapshot/plan'

interface LoadSteps {
  /** What a snapshot may show of the stored one, to a page or to the host. It may hold one project only. Reads only. */
  filterLoaded?(db: SqliteDatabase, snapshot: WorkspacePayload): WorkspacePayload
  /** Once a page's load is answered. Nobody waits for it. */
  afterLoad?(db: SqliteDatabase): unknown
}

/** A committed save. `payload` may hold one project only, and chapters without their bodies. */
export interface SavedSnapshot {
  db: SqliteDatabase
  writes: readonly RowWrite[]
  payload: WorkspacePayload
  /** What the writer started from. */
  previous?: WorkspacePayload
  /** The projects whose episodes its author had numbered in order before he heard of others. */
  crossedNumbers?: readonly string[]
  explicitDeletes: readonly ExplicitCloudDelete[]
}

interface SaveSteps {
  /** The images that the user removed on purpose, which a stale page must not bring back. */
  readRemovedImages?(db: SqliteDatabase, projectIds: string[]): RemovedImages
  /** Inside the transaction: what is to be written instead. A failure fails the save. */
  beforeSave?(db: SqliteDatabase, payload: WorkspacePayload): WorkspacePayload
  /** Inside the transaction: what it writes over without its author having seen it. */
  keepOverwrittenTexts?(db: SqliteDatabase, texts: readonly OverwrittenText[]): void
  /** Right after the commit of any whole save or rewrite. Nobody waits for a promise. */
  afterSave?(saved: SavedSnapshot): unknown
  /** The answer to a page's save waits for this, and carries its remarks. Other saves do not wait. */
  beforeSaveAnswer?(saved: SavedSnapshot): Promise<TeamPublication | undefined>
  /** When a batch of chapter changes is durable. Nobody waits for a promise. */
  afterMutations?(db: SqliteDatabase, mutations: readonly WorkspaceMutation[]): unknown
  /** After the host has written single records by itself, such as a teammate's. Nobody waits for a promise. */
  afterRecords?(projectIds: readonly string[]): unknown
  /** A page has replaced a text that it had not read. It is kept as this version. Nobody waits for a promise. */
  afterUnseenText?(db: SqliteDatabase, projectId: string, version: ChapterVersionRecord): unknown
  /** After any write that left something to send in these projects. Nobody waits for a promise. */
  afterSyncMarks?(projectIds: readonly string[]): unknown
}

export interface ProjectDeletion {
  projectId: string
  chapterIds: readonly string[]
  /** Only the leftovers of a project that is already deleted. */
  deletedOnly: boolean
}

interface DeletionSteps {
  /** Runs the whole deletion under a lock of the subject. */
  lockForDeletion?<T>(projectId: string, deletion: () => Promise<T>): Promise<T>
  /** Throws the reason why the project must stay, and changes nothing. */
  refuseDeletion?(deletion: ProjectDeletion): unknown
  /** Nobody has refused: let go of the project, but remove nothing. A failure still leaves the project whole. */
  closeForDeletion?(deletion: ProjectDeletion): unknown
  /** The project is gone: remove what the subject keeps of it. Asked again by the clean-up of leftovers. */
  afterDeletion?(deletion: ProjectDeletion): unknown
}

interface FileSteps {
  /** An archive has taken the place of the project's chapters, and these are gone. */
  afterOverwrite?(projectId: string, removedChapterIds: readonly string[]): Promise<unknown>
  /** A file of the data directory is about to be read: brings it here when it is elsewhere. */
  beforeFileRead?(localPath: string): Promise<unknown>
  /** The same for all files of a project. Answers, for its author, those that cannot be had; fails only when stopped. */
  beforeProjectFilesRead?(projectId: string, signal?: AbortSignal): Promise<string[]>
  /** Brings the medium of a reference into a team's library here, and answers its path. One subject has it. */
  bringMedium?(reference: string): Promise<string>
}

interface RecordSteps {
  /** Whether work on a record is under way, such as a picture that is being drawn. No deletion elsewhere takes it away. */
  isAwaited?(record: { projectId: string; entityType: string; entityId: string }): boolean
  /** The chapters for which the subject keeps work in a place of its own. No deletion elsewhere takes them away unasked. */
  readWorkedChapters?(projectId: string): Promise<string[]>
}

type WorkspaceSteps = LoadSteps & SaveSteps & DeletionSteps & FileSteps & RecordSteps

export type WorkspaceStepList = ReturnType<typeof createWorkspaceSteps>

/** Subjects take each step in the order in which they were added. */
export function createWorkspaceSteps() {
  const subjects: { name: string; steps: WorkspaceSteps }[] = []

  /** For what follows a fact: a step that fails must not make the load or the save look failed. */
  function tellAll(step: keyof WorkspaceSteps, run: (steps: WorkspaceSteps) => unknown): void {
    for (const { name, steps } of subjects) {
      new Promise((resolve) => resolve(run(steps))).catch((error) => logError(`[${name}] ${step} failed:`, error))
    }
  }

  return {
    /** `name` is the tag of its log lines. */
    add: (name: string, steps: WorkspaceSteps) => void subjects.push({ name, steps }),
    has: (step: keyof WorkspaceSteps) => subjects.some(({ steps }) => steps[step]),

    filterLoaded: (db: SqliteDatabase, stored: WorkspacePayload) =>
      subjects.reduce((snapshot, { steps }) => steps.filterLoaded?.(db, snapshot) ?? snapshot, stored),
    afterLoad: (db: SqliteDatabase) => tellAll('afterLoad', (steps) => steps.afterLoad?.(db)),

    readRemovedImages(db: SqliteDatabase, projectIds: string[]): RemovedImages {
      const all = new Map<string, string[]>()
      for (const { steps } of subjects) {
        for (const [entity, images] of steps.readRemovedImages?.(db, projectIds) ?? []) {
          all.set(entity, [...(all.get(entity) ?? []), ...images])
        }
      }
      return all
    },
    beforeSave: (db: SqliteDatabase, received: WorkspacePayload) =>
      subjects.reduce((payload, { steps }) => steps.beforeSave?.(db, payload) ?? payload, received),
    keepOverwrittenTexts(db: SqliteDatabase, texts: readonly OverwrittenText[]): void {
      for (const { steps } of subjects) steps.keepOverwrittenTexts?.(db, texts)
    },
    afterSave: (saved: SavedSnapshot) => tellAll('afterSave', (steps) => steps.afterSave?.(saved)),
    async beforeSaveAnswer(saved: SavedSnapshot): Promise<TeamPublication> {
      const remarks: TeamPublication = {}
      for (const { name, steps } of subjects) {
        try {
          Object.assign(remarks, await steps.beforeSaveAnswer?.(saved))
        } catch (error) {
          logError(`[${name}] beforeSaveAnswer failed:`, error)
        }
      }
      return remarks
    },
    afterMutations: (db: SqliteDatabase, mutations: readonly WorkspaceMutation[]) =>
      tellAll('afterMutations', (steps) => steps.afterMutations?.(db, mutations)),
    afterRecords: (projectIds: readonly string[]) =>
      tellAll('afterRecords', (steps) => steps.afterRecords?.(projectIds)),
    afterUnseenText: (db: SqliteDatabase, projectId: string, version: ChapterVersionRecord) =>
      tellAll('afterUnseenText', (steps) => steps.afterUnseenText?.(db, projectId, version)),
    afterSyncMarks: (projectIds: readonly string[]) =>
      tellAll('afterSyncMarks', (steps) => steps.afterSyncMarks?.(projectIds)),

    async afterOverwrite(projectId: string, removedChapterIds: readonly string[]): Promise<void> {
      for (const { steps } of subjects) await steps.afterOverwrite?.(projectId, removedChapterIds)
    },
    async beforeFileRead(localPath: string): Promise<void> {
      for (const { steps } of subjects) await steps.beforeFileRead?.(localPath)
    },
    async beforeProjectFilesRead(projectId: string, signal?: AbortSignal): Promise<string[]> {
      const missing: string[] = []
      for (const { steps } of subjects)
        missing.push(...((await steps.beforeProjectFilesRead?.(projectId, signal)) ?? []))
      return missing
    },
    async bringMedium(reference: string): Promise<string> {
      const bring = subjects.find(({ steps }) => steps.bringMedium)?.steps.bringMedium
      if (!bring) throw new Error('团队云资产引用所属项目未绑定团队云')
      return bring(reference)
    },

    isAwaited: (record: Parameters<NonNullable<RecordSteps['isAwaited']>>[0]) =>
      subjects.some(({ steps }) => steps.isAwaited?.(record)),
    async readWorkedChapters(projectId: string): Promise<string[]> {
      const chapters: string[] = []
      for (const { name, steps } of subjects) {
        try {
          chapters.push(...((await steps.readWorkedChapters?.(projectId)) ?? []))
        } catch (error) {
          logError(`[${name}] readWorkedChapters failed:`, error)
        }
      }
      return chapters
    },

    lockForDeletion<T>(projectId: string, deletion: () => Promise<T>): Promise<T> {
      const locked = subjects.reduceRight(
        (inner, { steps }) =>
          () =>
            steps.lockForDeletion?.(projectId, inner) ?? inner(),
        deletion,
      )
      return locked()
    },
    async refuseDeletion(deletion: ProjectDeletion): Promise<void> {
      for (const { steps } of subjects) await steps.refuseDeletion?.(deletion)
    },
    async closeForDeletion(deletion: ProjectDeletion): Promise<void> {
      for (const { steps } of subjects) await steps.closeForDeletion?.(deletion)
    },
    /** Every subject has its turn, whatever became of those before it. Answers the failures. */
    async afterDeletion(deletion: ProjectDeletion): Promise<unknown[]> {
      const failures: unknown[] = []
      for (const { name, steps } of subjects) {
        try {
          await steps.afterDeletion?.(deletion)
        } catch (error) {
          logError(`[${name}] afterDeletion failed:`, error)
          failures.push(error)
        }
      }
      return failures
    },
  }
}
