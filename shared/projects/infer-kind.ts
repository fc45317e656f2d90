import { readUnitTitle } from '@shared/text/unit-titles'
import { asRecord, asText, recordList } from '@shared/values'
import type { ProjectKind } from './types'

/** Anywhere in a text, and with digits: 第三集 also stands in the prose of novels. */
const SHORT_DRAMA_SIGNAL = /短剧|剧本|分集|集尾|付费卡点|红果|第\s*\d+\s*集/

/** The kind that an imported project names, else the one its titles and summaries suggest. Bodies are not read. */
export function inferProjectKindFromImportPayload(value: unknown): ProjectKind {
  const payload = asRecord(value)
  const project = asRecord(payload.project)
  if (project.projectKind === 'short-drama' || project.projectKind === 'novel') return project.projectKind
  const labels = [project.genre, project.targetPlatform]
  // A novel may well tell of a 剧本, or of somebody who writes 短剧.
  const isInChapters = recordList(payload.chapters).some(({ title }) => readUnitTitle(asText(title))?.unit === '章')
  const texts = [
    ...labels,
    ...recordList(payload.outlineVolumes).flatMap((volume) => [volume.title, volume.summary, volume.wordTarget]),
    ...recordList(payload.outlineItems).flatMap((item) => [item.title, item.summary, item.conflict]),
    ...recordList(payload.chapters).flatMap((chapter) => [chapter.title, chapter.summary]),
  ]
  return (isInChapters ? labels : texts).some((text) => SHORT_DRAMA_SIGNAL.test(asText(text))) ? 'short-drama' : 'novel'
}
