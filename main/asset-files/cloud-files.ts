import { existsSync } from 'node:fs'
import { sanitizeLog } from '@shared/logging/redact'
import { errorMessage } from '@shared/values'

/** Brings a file here that only the cloud has. Fails when the cloud, which has it, does not deliver it. */
export type BringFile = (localPath: string) => Promise<unknown>

export const CLOUD_FILE_UNAVAILABLE = 'CLOUD_FILE_UNAVAILABLE'

class CloudFileError extends Error {
  readonly code = CLOUD_FILE_UNAVAILABLE
}

/** Answers `file` once it is here. What nobody has is still missing then; an older copy does without a connection. */
export async function bringFile(file: string, localPath: string, bring: BringFile): Promise<string> {
  try {
    await bring(localPath)
  } catch (error) {
    if (!existsSync(file)) throw new CloudFileError(sanitizeLog(errorMessage(error, '云端图片下载失败')))
  }
  return file
}
