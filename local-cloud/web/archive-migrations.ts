import { sha256Of } from '@main/support/file-digests'
import type { SqliteDatabase } from '@main/support/sqlite'
import { ALL_ARCHIVE_MODULES, expandModules, type ProjectArchiveModule } from '@shared/archives/modules'
import type { ProjectArchivePreview } from '@shared/archives/types'
import type { AnswerOf, RequestMember, RequestOf } from '@shared/channels'
import { asText, errorMessage, finiteNumber, nowIso, recordList, trimmedList } from '@shared/values'
import type {
  ArchiveMigrationPreview,
  ArchiveMigrationSpace,
  ArchiveMigrationTask,
} from '@shared/web-edition/archive-migration'
import { Refusal } from '../http'
import { writePatiently } from '../patient-write'
import type { Account } from '../state'
import { createArchiveUploads, type Upload } from './archive-uploads'
import { type WebBackend, type WebFamily, type WebHandler, type WebRequest, webRoute } from './backend'

interface Migration extends Upload {
  modules: ProjectArchiveModule[]
  /** The tag of each part that has arrived, by its number. */
  tags: Record<string, string>
  task: ArchiveMigrationTask
}

const KEPT_DAYS = 7
const INTERRUPTED = '迁移被中断，没有完成。请重新确认。'

/** Runs and chats belong to the machine on which they were made. */
const STAYS_BEHIND: Partial<Record<ProjectArchiveModule, string>> = {
  aiRuns: 'Desktop execution history omitted',
  assistantSessions: 'Desktop chats and private assistant state omitted',
}

const MODULES = ALL_ARCHIVE_MODULES.filter((module) => !STAYS_BEHIND[module])

/** An id that a page has chosen. It becomes part of a file name and of a project's id. */
export function requestIdOf(value: unknown): string {
  const id = asText(value)
  if (!/^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/.test(id)) throw new Refusal(400, '请求编号无效')
  return id
}

/** However often a page asks for the same import, there is one project. */
export const projectIdFor = (requestId: string) => `project-${requestId}`

/** A work belongs to its author until it is put into a team's cloud, whichever team is open. */
export const spaceIdOf = ({ id }: Account) => `personal:${id}`

function describe({ modules, tags }: Migration, archive: ProjectArchivePreview): ArchiveMigrationPreview {
  const selected = expandModules(modules)
  const countOf = (module: ProjectArchiveModule) => archive.modules[module]?.count ?? 0
  const others = ALL_ARCHIVE_MODULES.filter((module) => !selected.has(module) && countOf(module) > 0)
  return {
    title: archive.projectTitle,
    previewHash: sha256Of(JSON.stringify([modules, tags])),
    // The last one counts files.
    entityCount: [...selected].reduce((sum, name) => sum + (name === 'referenceNovelAssets' ? 0 : countOf(name)), 0),
    mediaCount: archive.files.count,
    mediaBytes: archive.files.bytes,
    excluded: others.map((module) => ({
      module,
      reason: STAYS_BEHIND[module] ?? 'Not selected for this migration',
      count: countOf(module),
    })),
  }
}

function createMigrationStore(db: SqliteDatabase) {
  db.exec(`
    CREATE TABLE IF NOT EXISTS web_archive_migrations (
      account_id TEXT NOT NULL, upload_id TEXT NOT NULL, created_at TEXT NOT NULL, migration_json TEXT NOT NULL,
      PRIMARY KEY (account_id, upload_id)
    ) STRICT`)
  const find = db
    .prepare<[string, string], string>(
      'SELECT migration_json FROM web_archive_migrations WHERE account_id = ? AND upload_id = ?',
    )
    .pluck()
  const list = db
    .prepare<[string], string>(
      'SELECT migration_json FROM web_archive_migrations WHERE account_id = ? ORDER BY created_at DESC',
    )
    .pluck()
  const put = db.prepare<[string, string, string, string]>(
    'INSERT OR REPLACE INTO web_archive_migrations VALUES (?, ?, ?, ?)',
  )
  const remove = db.prepare<[string, string]>(
    'DELETE FROM web_archive_migrations WHERE account_id = ? AND upload_id = ?',
  )
  const read = (json: string): Migration => JSON.parse(json)

  return {
    find(accountId: string, uploadId: string): Migration | undefined {
      const json = find.get(accountId, uploadId)
      return json === undefined ? undefined : read(json)
    },
    list: (accountId: string) => list.all(accountId).map(read),
    save(migration: Migration): Migration {
      const { accountId, uploadId, task } = migration
      put.run(accountId, uploadId, task.createdAt, JSON.stringify(migration))
      return migration
    },
    remove: ({ accountId, uploadId }: Migration): void => void remove.run(accountId, uploadId),
  }
}

/** Archives on their way into an account's works. What is under way is known to this process alone. */
export function archiveMigrations({ db, dataDir, hosts, projectEnds }: WebBackend): Required<WebFamily> {
  const store = createMigrationStore(db)
  const running = new Set<string>()
  /** What has been looked through must stay what the author agrees to. */
  function findOpen(accountId: string, uploadId: string): Migration | undefined {
    const migration = store.find(accountId, uploadId)
    return migration?.task.status === 'pending' ? migration : undefined
  }
  const uploads = createArchiveUploads(dataDir, findOpen, ({ accountId, uploadId }, part, etag) => {
    const migration = store.find(accountId, uploadId)
    if (migration) store.save({ ...migration, tags: { ...migration.tags, [part]: etag } })
  })

  const withTask = (migration: Migration, task: Partial<ArchiveMigrationTask>) =>
    store.save({ ...migration, task: { ...migration.task, ...task } })

  /** Back to where the author can agree again. */
  const undo = (migration: Migration, error: string) =>
    withTask(migration, { phase: 'inspect', status: 'succeeded', error })

  async function forget(migration: Migration): Promise<void> {
    await uploads.remove(migration)
    store.remove(migration)
  }

  async function listOf({ id }: Account): Promise<Migration[]> {
    const oldest = new Date(Date.now() - KEPT_DAYS * 24 * 3600_000).toISOString()
    const kept: Migration[] = []
    for (const migration of store.list(id)) {
      const { uploadId, task } = migration
      if (task.status === 'running' && !running.has(uploadId)) kept.push(undo(migration, INTERRUPTED))
      else if (task.createdAt < oldest && task.status !== 'running') await forget(migration)
      else kept.push(migration)
    }
    return kept
  }

  function migrationOf({ account, fields }: WebRequest): Migration {
    const migration = store.find(account.id, asText(fields.uploadId))
    if (!migration) throw new Refusal(404, '没有这个迁移任务')
    return migration
  }

  async function ask<M extends RequestMember>(
    { account, pageId }: WebRequest,
    member: M,
    request: RequestOf<M>,
    chosenFiles: string[] = [],
  ): Promise<AnswerOf<M>> {
    const host = await hosts.of(account)
    const { json } = await host.call({ pageId, member, request, chosenFiles })
    return JSON.parse(Buffer.concat(json).toString())
  }

  const listSpace: WebHandler = async ({ account, answer }) => {
    const result: ArchiveMigrationSpace = {
      tenantId: spaceIdOf(account),
      ownerType: 'personal',
      ownerName: account.name,
      modules: [...MODULES],
      tasks: (await listOf(account)).map(({ task }) => task),
    }
    await answer.json({ success: true, result })
  }

  const init: WebHandler = async ({ account, fields, request: { headers, port }, answer }) => {
    const uploadId = requestIdOf(fields.clientRequestId)
    const size = finiteNumber(fields.size) ?? 0
    const modules = MODULES.filter((module) => trimmedList(fields.modules).includes(module))
    if (!Number.isSafeInteger(size) || size <= 0 || !modules.length || fields.consent !== true)
      throw new Refusal(400, '迁移请求无效')
    const task = { uploadId, phase: 'inspect', status: 'pending', createdAt: nowIso() } as const
    const migration =
      store.find(account.id, uploadId) ?? store.save({ accountId: account.id, uploadId, size, modules, tags: {}, task })
    await answer.json({ success: true, result: await uploads.open(migration, headers, port) })
  }

  const inspect: WebHandler = async (request) => {
    const migration = migrationOf(request)
    const sent = recordList(request.fields.parts).map(({ partNumber, etag }) => [String(partNumber), etag])
    const isWhole =
      sent.length === uploads.partCount(migration) &&
      sent.every(([part, tag]) => tag && migration.tags[String(part)] === tag)
    if (migration.task.phase !== 'inspect' || !isWhole) throw new Refusal(409, '归档没有完整上传，请重新上传')
    const { modules } = migration
    const answer = await ask(request, 'inspectProjectArchive', { modules }, [uploads.fileOf(migration)])
    const outcome = answer.success
      ? ({ status: 'succeeded', preview: describe(migration, answer.preview) } as const)
      : ({ status: 'failed', error: answer.error ?? '无法读取项目归档包' } as const)
    if (!answer.success) await uploads.remove(migration)
    await request.answer.json({ success: true, result: withTask(migration, outcome).task })
  }

  async function importArchive(request: WebRequest, migration: Migration): Promise<void> {
    const { uploadId, modules } = migration
    running.add(uploadId)
    try {
      const answer = await ask(request, 'importProjectArchive', {
        filePath: uploads.fileOf(migration),
        modules,
        newProjectId: projectIdFor(uploadId),
      })
      if (!answer.success) throw new Error(answer.error)
      await writePatiently(() => withTask(migration, { status: 'succeeded', projectId: answer.selectedProjectId }))
      await uploads.remove(migration)
    } catch (error) {
      await writePatiently(() => undo(migration, errorMessage(error, INTERRUPTED)))
    } finally {
      running.delete(uploadId)
    }
  }

  const commit: WebHandler = async (request) => {
    const migration = migrationOf(request)
    const { phase, status, preview } = migration.task
    const { consent, previewHash } = request.fields
    const isReady = phase === 'inspect' && status === 'succeeded' && preview?.previewHash === previewHash
    if (phase === 'inspect' && !(isReady && consent === true))
      throw new Refusal(409, '检查结果已变化，请刷新任务并重新确认。')
    const { error: _, ...task } = migration.task
    const started = isReady
      ? store.save({ ...migration, task: { ...task, phase: 'commit', status: 'running' } })
      : migration
    if (isReady)
      // The books are closed: the next start finds the task interrupted.
      importArchive(request, started).catch((error) => console.warn(`[archives] 进度没有记下：${errorMessage(error)}`))
    await request.answer.json({ success: true, result: started.task })
  }

  const cancel: WebHandler = async (request) => {
    const migration = migrationOf(request)
    if (migration.task.phase !== 'inspect') throw new Refusal(409, '项目正在建立或已经建好，不能取消')
    withTask(migration, { status: 'cancelled' })
    await uploads.remove(migration)
    await request.answer.json({ success: true, result: { cancelled: true } })
  }

  projectEnds.push(({ id }, projectId) => {
    for (const migration of store.list(id)) if (migration.task.projectId === projectId) store.remove(migration)
  })

  /** The page names the space that it means. */
  const inSpace =
    (handle: WebHandler): WebHandler =>
    (request) => {
      if (request.fields.tenantId !== spaceIdOf(request.account)) throw new Refusal(409, '当前空间已变化，请重新读取')
      return handle(request)
    }

  return {
    routes: [webRoute('GET', '/archive-migrations', listSpace)],
    signed: [uploads.route],
    actions: {
      '/archive-migrations': {
        init: inSpace(init),
        inspect: inSpace(inspect),
        commit: inSpace(commit),
        cancel: inSpace(cancel),
      },
    },
  }
}
