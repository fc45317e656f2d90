import type { HostChannels } from '@main/channels/types'
import { textRevision } from '@main/support/text-revision'
import type { WorkspaceStore } from '@main/workspace/store'
import type { AiSettingsInput } from '@shared/ai/types'
import type { CoReadingAsset, CoReadingRunRequest } from '@shared/co-reading/types'
import { writeCoReadingCards } from '@shared/co-reading/writes'
import { renamedIn } from '@shared/episodes/name-index'
import { KNOWN_ASSETS, projectContext } from '@shared/extraction/context'
import { unreadChapters } from '@shared/extraction/state'
import type { AssetExtractionType } from '@shared/extraction/types'
import type { AssetExtractionCommand, AssetExtractionView, ExtractionChapter } from '@shared/extraction/view'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { matchesQuery, normalizeQuery } from '@shared/text/search'
import { underPresentTitles } from '@shared/workspace/titled-chapters'
import type { ProjectWorkspace } from '@shared/workspace/types'

interface CoReadingOptions {
  channels: HostChannels
  workspace: Pick<WorkspaceStore, 'readProject' | 'rewriteProject'>
  run(command: AssetExtractionCommand, settings?: AiSettingsInput): Promise<AssetExtractionView | null>
}

function chaptersOf({ chapters }: ProjectWorkspace): ExtractionChapter[] {
  return chapters
    .map(({ id, title, content }, at) => ({
      id,
      title: title.trim() || `未命名章节 ${at + 1}`,
      text: getPlainTextFromEditorContent(content).trim(),
    }))
    .filter(({ text }) => text)
}

function assetsOf({ characters, sceneLocations, propItems }: ProjectWorkspace): CoReadingAsset[] {
  const named = (kind: AssetExtractionType, records: readonly { id: string; name: string }[]) =>
    records.map(({ id, name }) => ({ id, kind, name }))
  return [...named('characters', characters), ...named('scenes', sceneLocations), ...named('props', propItems)]
}

/** A search for one asset reads only where it is mentioned, unless it is to read everything. */
function chosenChapters(held: ProjectWorkspace, { assetType, mode, chapterIds, target }: CoReadingRunRequest) {
  const chosen = chaptersOf(held).filter(({ id }) => chapterIds.includes(id))
  if (mode === 'incremental') return unreadChapters(held.assetExtractionState, assetType, chosen, renamedIn(held))
  if (!target || target.scanAll) return chosen
  const terms = [target.name, ...target.aliases, target.excerpt ?? ''].map(normalizeQuery).filter(Boolean)
  const found = chosen.filter(({ text }) => terms.some((term) => matchesQuery(term, text)))
  if (!found.length) throw new Error(`所选章节没有提到“${target.name}”，可补充别名，或改为通读所选章节`)
  return found
}

export function registerCoReadingChannels({ channels, workspace, run }: CoReadingOptions): void {
  async function read(projectId: string) {
    const stored = await workspace.readProject(projectId, { bodies: true })
    if (!stored) throw new Error('当前项目不存在')
    return stored
  }

  channels.handle('readCoReadingSource', async ({ projectId }) => {
    const { workspace: held } = await read(projectId)
    const chapters = chaptersOf(held).map(({ id, title, text }) => ({ id, title, revision: textRevision(text) }))
    return { success: true, result: { chapters, assets: assetsOf(held) } }
  })

  channels.handle('runCoReading', async (request) => {
    const { projectId, assetType, mode, model, runId } = request
    const key = { projectId, assetType }
    const { project, workspace: held } = await read(projectId)
    const chapters = chosenChapters(held, request)
    // An incremental run may find that all was read before, and that is no failure.
    if (!chapters.length) return { success: true, result: null }
    const context = { ...projectContext(project, held), ...KNOWN_ASSETS[assetType](held) }
    const earlier = runId && (await run({ operation: 'get', ...key }))
    const command: AssetExtractionCommand =
      earlier && earlier.id === runId
        ? { operation: 'resume', ...key, chapters, renamed: renamedIn(held) }
        : // What is looked for by its name may be known already.
          { operation: 'start', input: { ...key, mode: mode === 'gap-fill' ? 'full' : mode, chapters, context } }
    const view = await run(command, { model, modelSelectionMode: 'manual' })
    if (!view) throw new Error('云端共读失败')
    return { success: true, result: view }
  })

  channels.handle('writeCoReadingCards', async (approval) => {
    let assetIds: string[] = []
    await workspace.rewriteProject(approval.projectId, (stored) => {
      const written = writeCoReadingCards(stored.workspace, underPresentTitles(approval, stored.workspace.chapters))
      assetIds = written.assetIds
      return { ...stored, workspace: written.workspace }
    })
    return { success: true, result: { assetIds } }
  })
}
