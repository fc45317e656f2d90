import { join } from 'node:path'
import { isPlainFileName } from '@shared/transfer/file-names'

/** Where the raw text of a reference work lies. Ids can come from imported files, so any that is a path is refused. */
export function referenceNovelPath(dataDirectory: string, workId: string): string {
  if (!isPlainFileName(workId)) throw new Error('参考作品 ID 无效')
  return join(dataDirectory, 'reference-novels', `${workId}.txt`)
}
