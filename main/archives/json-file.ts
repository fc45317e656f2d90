import { readFile } from 'node:fs/promises'
import {
  COMPATIBILITY_NOTE,
  type ImportMeta,
  JSON_MODULE_COLLECTIONS,
  LEGACY_IMPORT_META,
} from '@shared/archives/json-envelope'
import { asRecord, asText, isRecord, parseJson, trimmedText, type UnknownRecord } from '@shared/values'
import { isOwnAppName } from './app-names'

function validateImportedWorkspace(candidate: UnknownRecord): void {
  if (!trimmedText(asRecord(candidate.project).title)) throw new Error('导入文件缺少项目信息或项目标题。')
  const broken = JSON_MODULE_COLLECTIONS.project.find((name) => !Array.isArray(candidate[name] ?? []))
  if (broken) throw new Error(`导入文件的 ${broken} 不是列表。`)
}

/** Throws the sentence for the author when the value is no export of this program. */
export function validateImportedPayload(value: unknown): { payload: UnknownRecord; meta: ImportMeta } {
  if (typeof value !== 'object' || value === null) throw new Error('导入文件不是有效的 JSON 对象。')
  const file = asRecord(value)
  const { app, schemaVersion, moduleType, data } = file
  if (!isOwnAppName(app) || typeof schemaVersion !== 'string' || typeof moduleType !== 'string' || !isRecord(data)) {
    validateImportedWorkspace(file)
    return { payload: file, meta: LEGACY_IMPORT_META }
  }
  validateImportedWorkspace({ project: { title: '导入模块' }, ...data })
  const compatibilityNote = trimmedText(file.compatibilityNote) ? asText(file.compatibilityNote) : COMPATIBILITY_NOTE
  return { payload: data, meta: { schemaVersion, moduleType, compatibilityNote, isLegacy: false } }
}

export async function readJsonExport(filePath: string) {
  // The decoder drops the byte-order mark that some editors add.
  const value = parseJson(new TextDecoder().decode(await readFile(filePath)))
  if (value === undefined) throw new Error('文件不是有效的 JSON 格式。')
  return validateImportedPayload(value)
}
