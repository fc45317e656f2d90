import type { Dialogs } from '@desktop/types'
import { writeFileAtomic } from '@main/support/atomic-file'
import { APP_VERSION } from '@main/support/installation'
import { localDay, nowIso } from '@shared/values'

interface Report {
  dialogTitle: string
  /** Stands in the suggested file name. */
  subject: string
  /** Tells whoever receives the file what it does not hold. */
  privacy: string
  count: number
  content: object
}

/** Asks for a file and writes the report. A closed dialog is a success without `count`. */
export async function exportReport(dialogs: Pick<Dialogs, 'saveFile'>, report: Report) {
  const { dialogTitle, subject, privacy, count, content } = report
  const path = await dialogs.saveFile({
    title: dialogTitle,
    defaultPath: `砚舟写作-${subject}-${localDay()}.json`,
    filters: [{ name: 'JSON', extensions: ['json'] }],
  })
  if (!path) return { success: true as const, canceled: true }

  const { platform, arch } = process
  const head = { schemaVersion: 1, generatedAt: nowIso(), appVersion: APP_VERSION, platform, arch, privacy }
  await writeFileAtomic(path, JSON.stringify({ ...head, ...content }, null, 2))
  return { success: true as const, canceled: false, count }
}
