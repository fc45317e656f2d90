import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { asList, asRecord, asText, finiteNumber, isOneOf, parseJson } from '@shared/values'
import { BACKUP_REASONS, type BackupReason, MANIFEST_FILE_NAME } from './layout'

export const MANIFEST_FORMAT_VERSION = 2

export interface BackupFileIndexEntry {
  size: number
  sha256: string
  mode: number
  /** The source as it was when it was read. While it stays so, nobody reads it again. */
  identity?: string
}

export interface BackupManifest {
  formatVersion: number
  status: 'complete'
  reason: BackupReason
  appVersion: string
  createdAt: string
  /** The user-data directory that was copied. */
  source: string
  sourceSignature?: string
  copiedEntries: string[]
  failedEntries: { name: string; error: string }[]
  /** A `BackupFileIndexEntry` by relative path; not checked when it is read. */
  fileIndex: Record<string, unknown>
}

/** Nothing when the value is no manifest of a finished backup. */
export function normalizeBackupManifest(value: unknown): BackupManifest | undefined {
  const stored = asRecord(value)
  const { reason, copiedEntries, sourceSignature } = stored
  const formatVersion = finiteNumber(stored.formatVersion) ?? 1
  if (!isOneOf(reason, BACKUP_REASONS) || !stored.createdAt || !Array.isArray(copiedEntries)) return undefined
  if (formatVersion >= 2 && stored.status !== 'complete') return undefined
  return {
    formatVersion,
    status: 'complete',
    reason,
    appVersion: asText(stored.appVersion),
    createdAt: String(stored.createdAt),
    source: asText(stored.source),
    ...(typeof sourceSignature === 'string' && { sourceSignature }),
    copiedEntries: copiedEntries.map(String),
    failedEntries: asList(stored.failedEntries)
      .map(asRecord)
      .map(({ name, error }) => ({ name: asText(name), error: asText(error) })),
    fileIndex: asRecord(stored.fileIndex),
  }
}

/** Nothing for an invalid manifest; rejects when the file cannot be read. */
export async function readBackupManifest(backupPath: string): Promise<BackupManifest | undefined> {
  return normalizeBackupManifest(parseJson(await readFile(join(backupPath, MANIFEST_FILE_NAME), 'utf8')))
}
