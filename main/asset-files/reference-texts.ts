import { readdirSync, rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomic } from '@main/support/atomic-file'
import { isMissing } from '@main/support/missing'
import { referenceOriginalPath } from '@shared/cloud-sync/asset-paths'
import { isPlainFileName } from '@shared/transfer/file-names'
import { type BringFile, bringFile } from './cloud-files'

const EXTENSION = '.txt'

const folderIn = (dataDirectory: string) => join(dataDirectory, 'reference-novels')

/** Where the raw text of a reference work lies. Ids can come from imported files, so any that is a path is refused. */
export function referenceNovelPath(dataDirectory: string, workId: string): string {
  if (!isPlainFileName(workId)) throw new Error('参考作品 ID 无效')
  return join(folderIn(dataDirectory), `${workId}${EXTENSION}`)
}

/** The raw texts of the reference works. Whatever writes one goes through here, or a save could take it for an orphan. */
export interface ReferenceTexts {
  /** Rejects with the code ENOENT when there is no raw text of the work, here or in the cloud. */
  read(workId: string): Promise<string>
  /** Where the text lies; one that only the cloud has is fetched first. */
  localFile(workId: string): Promise<string>
  write(workId: string, text: string): Promise<void>
  /** For a text that is put in place by other means: it stays although no record names it yet. */
  expectRecord(workId: string): void
  /** Deletes the texts that none of the stored works names, but for those whose record is still on its way. */
  removeOrphans(storedWorkIds: ReadonlySet<string>): void
}

export function createReferenceTexts(dataDirectory: string, bring: BringFile): ReferenceTexts {
  const localFile = async (workId: string) =>
    bringFile(referenceNovelPath(dataDirectory, workId), referenceOriginalPath(workId), bring)

  /** Works of this run of the program that no save has stored so far. */
  const awaited = new Set<string>()

  function listWorkIds(): string[] {
    try {
      const names = readdirSync(folderIn(dataDirectory)).filter((name) => name.endsWith(EXTENSION))
      return names.map((name) => name.slice(0, -EXTENSION.length))
    } catch (error) {
      if (isMissing(error)) return []
      throw error
    }
  }

  return {
    localFile,
    read: async (workId) => readFile(await localFile(workId), 'utf8'),
    async write(workId, text) {
      const path = referenceNovelPath(dataDirectory, workId)
      awaited.add(workId)
      await writeFileAtomic(path, text)
    },
    expectRecord: (workId) => void awaited.add(workId),
    // In one go: between the look at the records and the deletion no text can arrive.
    removeOrphans(storedWorkIds) {
      for (const workId of storedWorkIds) awaited.delete(workId)
      for (const workId of listWorkIds()) {
        if (storedWorkIds.has(workId) || awaited.has(workId)) continue
        try {
          rmSync(referenceNovelPath(dataDirectory, workId), { force: true })
        } catch {
          // The next save tries again.
        }
      }
    },
  }
}
