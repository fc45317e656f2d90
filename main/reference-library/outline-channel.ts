import { basename, extname } from 'node:path'
import { CANCELED, failureOf } from '@main/transfer/file-answers'
import type { ReferenceWork } from '@shared/knowledge/types'
import { CONTRACT_VERSIONS } from '@shared/reference-library/contract'
import {
  type ImportedEpisodeOutline,
  importedOutlineNotes,
  outlineFacts,
  parseEpisodeOutlineDocument,
} from '@shared/reference-library/episode-outline'
import { asRecord, nowIso, trimmedText, uniqueId } from '@shared/values'
import type { ImportDeps } from './import-channels'
import type { SourceReader } from './source-reader'

const FILE_TYPES = ['txt', 'md', 'docx']
const NO_EPISODE =
  '没有识别到分集。请使用“第1集 / EP01 / Episode 1”作为每集标题；单集文件也可以直接使用 01、EP02 作为文件名。'

/** 霸总归来-分集集纲.txt is the outline of 霸总归来. */
function titleOfFile(fileName: string): string {
  const name = basename(fileName, extname(fileName))
  return name.replace(/[\s_-]*(?:分集)?集纲$/, '').trim() || name
}

function buildOutlineWork(
  fileName: string,
  episodes: readonly ImportedEpisodeOutline[],
  importedAt: string,
  request: unknown,
): ReferenceWork {
  const { preferredTitle, preferredSource } = asRecord(request)
  return {
    id: uniqueId('reference'),
    title: trimmedText(preferredTitle) || titleOfFile(fileName) || '未命名集纲',
    source: trimmedText(preferredSource) || '集纲导入',
    notes: importedOutlineNotes(episodes),
    fileName,
    metadata: {
      sourceForm: 'screenplay',
      workKind: 'short-drama',
      deconstructionMode: 'full-contract',
      contractVersion: CONTRACT_VERSIONS['short-drama'],
      contractStatus: 'partial',
      referenceRole: 'beat-pool',
      primaryOutputs: { beatUnits: true, episodeMap: true, originalText: true },
      importedOnly: false,
      importedAt,
      episodeOutlineImport: true,
      plotOnly: true,
      ...outlineFacts(episodes),
    },
  }
}

/** An outline needs no model: its episodes are plot material as they stand. */
export function registerOutlineImportChannel({ channels, dialogs, workspace }: ImportDeps, reader: SourceReader): void {
  async function importOutline(request: unknown) {
    const [filePath] = await dialogs.openFiles({
      title: '导入已经处理好的分集集纲',
      filters: [{ name: '分集集纲文件', extensions: FILE_TYPES }],
    })
    if (!filePath) return CANCELED
    const fileName = basename(filePath)
    const { text } = await reader.read(filePath, true)
    const episodes = parseEpisodeOutlineDocument(text, fileName)
    if (episodes.length === 0) throw new Error(NO_EPISODE)

    const importedAt = nowIso()
    const referenceWork = buildOutlineWork(fileName, episodes, importedAt, request)
    await workspace.referenceTexts.write(referenceWork.id, text)
    const { characterCount } = outlineFacts(episodes)
    const result = { referenceWork, episodes, fileName, characterCount, importedAt }
    return { success: true, canceled: false, result } as const
  }
  channels.handle('importReferenceEpisodeOutline', (request) =>
    importOutline(request).catch(failureOf('importReferenceEpisodeOutline')).finally(reader.rest),
  )
}
