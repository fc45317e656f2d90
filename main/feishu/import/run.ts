// An import from top to bottom: read the Base, match, fetch the files, apply.
import type { ImageLists } from '@main/assets/image-lists'
import { readRemovedImages } from '@main/assets/rows'
import type { WorkspaceStore } from '@main/workspace/store'
import { ASSET_KIND_LIST, ASSET_KINDS, type AssetKind, assetImagesOf } from '@shared/assets/kinds'
import { type FeishuAssetImportSummary, type FeishuTableSummary, isImportIncomplete } from '@shared/feishu/types'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, nowIso, trimmedList } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { FeishuBridge } from '../bridge'
import { applyFeishuImport } from './apply'
import { createDownloads } from './downloads'
import { fetchFeishuImage, findListedTwin } from './images'
import { keepLastCells, namesOfKeptTexts, readLastCells } from './last-cells'
import { type MatchedRow, type MatchedTable, matchFeishuTables, type RowTarget } from './match'
import { type ImportProgress, imagesToFetch } from './progress'
import type { FetchedRow } from './records'
import { type FeishuAssetTable, readFeishuTables } from './rows'
import { importFeishuCharacterVoice } from './voice'

interface ImportRun {
  projectId: string
  sourceUrl: string
  /** As it was at the start; only matched against. */
  copy: ProjectWorkspace
  bridge: FeishuBridge
  workspace: Pick<WorkspaceStore, 'assets' | 'ensureWorkspaceDb' | 'readProject' | 'rewriteProject' | 'writeRecords'>
  lists: Pick<ImageLists, 'persistWorkspaceImageEntityOperation'>
  progress: ImportProgress
  signal: AbortSignal
  retryPausesMs?: number[]
}

/**
 * The picture changes of one record, gathered while files are fetched and written later by
 * updateGalleries. A character and its variants share one, under the character's id.
 */
interface Gallery {
  kind: AssetKind
  /** What the record showed at the start, then what was fetched for it. */
  listed: string[]
  added: string[]
  replaced: string[]
}

const tableSummary = (): FeishuTableSummary => ({
  rows: 0,
  created: 0,
  updated: 0,
  images: 0,
  skippedImages: 0,
  failedImages: 0,
})

const galleryOwnerOf = ({ type, id, parentId = '' }: RowTarget) => (type === 'variant' ? parentId : id)

/**
 * Works through the rows one at a time and changes no record: it returns notes that meetNewCards,
 * updateGalleries and applyFeishuImport work from.
 */
async function fetchFiles(run: ImportRun, tables: MatchedTable[], now: string) {
  const { projectId, copy, signal } = run
  const { assets } = run.workspace
  const services = { assets, downloads: createDownloads(run.bridge, signal, run.retryPausesMs) }
  const db = await run.workspace.ensureWorkspaceDb()
  const deleted = readRemovedImages(db, projectId)
  const lastCells = readLastCells(db, projectId)
  const characters = new Map(copy.characters.map((character) => [character.id, character]))
  const galleries = new Map<string, Gallery>()
  for (const kind of ASSET_KIND_LIST) {
    for (const record of copy[kind.collection])
      galleries.set(record.id, { kind, listed: [...assetImagesOf(record)], added: [], replaced: [] })
  }
  // A copy of the keys, taken before fetchImages adds galleries for new records. Were it taken
  // later, updateGalleries would address records that do not exist yet.
  const knownIds = new Set(galleries.keys())
  const counts = { character: tableSummary(), scene: tableSummary(), prop: tableSummary() }
  const warnings: string[] = []
  const rows: FetchedRow[] = []

  async function fetchImages(
    matched: MatchedRow,
    target: RowTarget,
    kind: AssetKind,
    progress: ReturnType<ImportProgress['addTable']>,
  ) {
    const entityId = galleryOwnerOf(target)
    const gallery = galleries.get(entityId) ?? { kind, listed: [], added: [], replaced: [] }
    galleries.set(entityId, gallery)
    const images: string[] = []
    for (const attachment of imagesToFetch(matched)) {
      try {
        const place = { projectId, kind: kind.kind, entityId }
        const { path, wasDownloaded, replaced } = await fetchFeishuImage(services, attachment, place, gallery.listed)
        // Twins are sought in listed, which grows as files arrive, so a picture already fetched
        // for another row of the same character can be found as well.
        const twin = await findListedTwin(assets, gallery.listed, path)
        // A picture that the author has deleted here does not return with the Base.
        const isNew = !twin && !deleted.has(path)
        if (isNew) for (const list of [gallery.listed, gallery.added]) list.push(path)
        // The row points at the twin that is already listed instead of its own new path. A deleted
        // picture with no twin is left out of the row as well.
        if (isNew || twin) images.push(twin ?? path)
        gallery.replaced.push(...replaced)
        // Counted as an image only if it was downloaded and is in use under its own path. A
        // downloaded file whose twin has another path is skipped, and so is one the author had
        // deleted; a listed file that had to be fetched again (twin === path) counts.
        const isFresh = wasDownloaded && (isNew || twin === path)
        counts[kind.kind][isFresh ? 'images' : 'skippedImages']++
        progress.imageEnded(matched, isFresh ? 'succeeded' : 'skipped')
      } catch (error) {
        // A cancelled import ends here instead of being counted as one more failed picture. Other
        // errors cost only this attachment, and the loop goes on.
        signal.throwIfAborted()
        warnings.push(`${matched.row.displayName || '未命名资产'} 图片同步失败：${getErrorMessage(error, '未知错误')}`)
        counts[kind.kind].failedImages++
        progress.imageEnded(matched, 'failed')
      }
    }
    return images
  }

  const worked = tables.map((table) => ({ table, progress: run.progress.addTable(table) }))
  run.progress.report({ phase: 'importing', message: '正在同步飞书资产…' })
  for (const { table, progress } of worked) {
    const kind = ASSET_KINDS[table.libraryType]
    for (const matched of table.rows) {
      const { row, target } = matched
      counts[kind.kind].rows++
      if (target) {
        counts[kind.kind][target.isNew ? 'created' : 'updated']++
        const images = await fetchImages(matched, target, kind, progress)
        const owner = { projectId, characterId: target.id, held: characters.get(target.id), now }
        const heard = target.type === 'character' ? await importFeishuCharacterVoice(services, row, owner) : undefined
        // importFeishuCharacterVoice turns a failed fetch into a warning, a cancellation included,
        // so the signal has to be asked before the row is taken.
        signal.throwIfAborted()
        warnings.push(...(heard?.warnings ?? []))
        rows.push({ row, target, images, voice: heard?.voice, lastCells: lastCells.get(target.id) })
      }
      progress.rowEnded(matched)
    }
    progress.end()
  }
  return { rows, galleries, knownIds, lastCells, counts, warnings }
}

/**
 * The files take minutes. Whoever has made a card meanwhile that a row was to become, be it an extraction or a teammate,
 * gets what the row says. What was matched before is not matched anew: the author may have deleted it.
 */
async function meetNewCards(
  { projectId, workspace }: ImportRun,
  tables: FeishuAssetTable[],
  { rows, galleries, knownIds, counts }: Awaited<ReturnType<typeof fetchFiles>>,
): Promise<FetchedRow[]> {
  const stored = await workspace.readProject(projectId)
  if (!stored || !rows.some(({ target }) => target.isNew)) return rows
  const matched = matchFeishuTables(projectId, tables, stored.workspace).flatMap((table) => table.rows)
  // Keyed by the row object itself, so both matchings must be given the same tables and hand their
  // rows on uncopied.
  const targets = new Map(matched.map(({ row, target }) => [row, target]))
  return rows.map((fetched) => {
    // Only rows that were to create something are moved. If the second matching finds no target,
    // the first one stands.
    const target = fetched.target.isNew && targets.get(fetched.row)
    if (!target) return fetched
    const [ownerId, gallery] = [galleryOwnerOf(target), galleries.get(galleryOwnerOf(fetched.target))]
    // Pictures gathered under the planned id are entered under the id of the card that is there
    // now. Without its place in knownIds, updateGalleries would pass it over.
    if (gallery && ownerId !== galleryOwnerOf(fetched.target)) {
      galleries.set(ownerId, gallery)
      knownIds.add(ownerId)
    }
    // The row was counted as created when it was fetched: created 3, updated 5 becomes 2 and 6.
    if (gallery && !target.isNew) {
      counts[gallery.kind.kind].created--
      counts[gallery.kind.kind].updated++
    }
    return { ...fetched, target }
  })
}

/** The pictures of a stored record enter and leave only by these operations: a rewrite would be corrected. */
async function updateGalleries(
  { projectId, lists }: ImportRun,
  galleries: Map<string, Gallery>,
  knownIds: Set<string>,
) {
  for (const [entityId, { kind, added, replaced }] of galleries) {
    // A record that this import has yet to create has no stored gallery to change; its paths
    // travel in the rows instead.
    if (!knownIds.has(entityId)) continue
    const change = (operation: 'add' | 'remove', images: string[], removedImages: string[]) =>
      lists.persistWorkspaceImageEntityOperation({
        projectId,
        entityType: kind.entityType,
        entityId,
        operation,
        images,
        removedImages,
      })
    if (added.length > 0) await change('add', added, [])
    if (replaced.length > 0) await change('remove', [], replaced)
  }
}

export async function importFeishuAssetsToWorkspace(run: ImportRun) {
  const { projectId, bridge, progress } = run
  progress.report()
  const config = await bridge.resolveDesktopFeishuAssetSync(run.sourceUrl, projectId)
  progress.report({ phase: 'reading', message: '正在读取飞书资产表…' })
  const source = await bridge.runDesktopFeishuAssetSync(config)

  const found = readFeishuTables(source)
  const tables = matchFeishuTables(projectId, found, run.copy)
  const unmatchedIn = ({ tableName, rows }: MatchedTable) =>
    rows.flatMap(({ row, target, isDeleted }) =>
      target || isDeleted ? [] : { table: tableName, name: row.displayName || '未命名资产' },
    )
  const deletedRows = tables.flatMap(({ rows }) =>
    rows.flatMap(({ row, isDeleted }) => (isDeleted && !row.isVariant ? row.displayName : [])),
  )
  // An empty table is never complete, or a Base that came back without rows would make all earlier
  // imports look abandoned. A row whose record was deleted does not count against it: 10 rows with
  // 1 deleted are complete, with 1 unmatched they are not.
  const completeTables = new Set(
    tables
      .filter((table) => table.rows.length > 0 && unmatchedIn(table).length === 0)
      .map(({ libraryType }) => libraryType),
  )

  const now = nowIso()
  const fetched = await fetchFiles(run, tables, now)
  const { galleries, knownIds, lastCells, counts, warnings } = fetched

  // The last look at the signal here: from this point on the project is written, and stopping
  // halfway could leave pictures without their texts.
  run.signal.throwIfAborted()
  // Has to precede updateGalleries, since it changes galleries and knownIds in place.
  const rows = await meetNewCards(run, found, fetched)
  await updateGalleries(run, galleries, knownIds)
  let summary: FeishuAssetImportSummary | undefined
  // The result is built on the project as it is stored now, not on run.copy, which may be minutes
  // old.
  await run.workspace.rewriteProject(projectId, (stored) => {
    const imported = { rows, completeTables, knownIds, lastCells, now }
    const { workspace, removals } = applyFeishuImport(stored.workspace, imported)
    const kept = namesOfKeptTexts(workspace, rows)
    if (kept.length > 0) warnings.push(`飞书里改过，但保留了你写的文字：${kept.join('、')}`)
    summary = { ...removals, tables: counts, unmatchedRows: tables.flatMap(unmatchedIn), deletedRows, warnings }
    return { ...stored, workspace }
  })
  // Still unset if rewriteProject did not call back, as summary is set nowhere else.
  if (!summary) throw new Error('当前项目工作区不存在')
  // Comes after the rewrite, so that an import that fails there leaves the earlier cells to
  // compare with next time.
  await run.workspace.writeRecords((db) => {
    keepLastCells(db, projectId, rows)
    return { patches: [] }
  })

  const isPartial = isImportIncomplete(summary)
  const message = isPartial ? '飞书资产部分同步完成' : '飞书资产同步完成'
  progress.report({ phase: 'completed', status: isPartial ? 'partial' : 'succeeded', message })
  return { summary, sourceWarnings: trimmedList(asRecord(source).warnings) }
}
