import type { ProjectKind } from '@shared/projects/types'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { findUnitRange } from '@shared/text/unit-titles'
import { countTextCharacters } from './imported-text'
import type { Outline } from './outline-units'
import type { TextUnit } from './sections'
import type { ChapterTextImportPayload, ImportedProject, OutlineTextImportPayload, TextImportRequest } from './types'

type Request = Required<TextImportRequest>

function projectOf(title: string, projectKind: ProjectKind): ImportedProject {
  return { title, genre: '', projectKind, novelLength: projectKind === 'short-drama' ? 'short' : 'long' }
}

export function buildChapterTextImportPayload(
  { projectKind, projectTitle }: Request,
  fileName: string,
  units: readonly TextUnit[],
): ChapterTextImportPayload {
  const volumeTitles = [...new Set(units.flatMap(({ volumeTitle }) => volumeTitle || []))]
  const volumeIdOf = (title = '') => (title ? `import-volume-${volumeTitles.indexOf(title) + 1}` : '')
  const chapters = units.map(({ title, content, volumeTitle, isHeadless }, index) => {
    const count = getChapterCharacterCount(content)
    return {
      id: `import-chapter-${index + 1}`,
      outlineItemId: '',
      volumeId: volumeIdOf(volumeTitle),
      title,
      summary: `从《${fileName}》导入，约 ${count.toLocaleString('zh-CN')} 字。`,
      status: 'draft',
      wordTarget: String(Math.max(count, projectKind === 'short-drama' ? 1000 : 3000)),
      content,
      ...(isHeadless && { isHeadless }),
    }
  })
  return {
    project: projectOf(projectTitle.trim() || '导入正文', projectKind),
    outlineVolumes: volumeTitles.map((title, sortOrder) => ({
      id: volumeIdOf(title),
      title,
      wordTarget: '',
      summary: '',
      sortOrder,
    })),
    chapters,
    chapterVersions: [],
  }
}

export function buildOutlineTextImportPayload(
  { projectKind, projectTitle }: Request,
  fileName: string,
  { preface, volumes, units }: Outline,
): OutlineTextImportPayload {
  const isDrama = projectKind === 'short-drama'
  const volumeIdOf = (title: string) => `import-volume-${volumes.findIndex((volume) => volume.title === title) + 1}`
  const countOf = (title: string) => {
    const { start = 1, end = 0 } = findUnitRange(title) ?? {}
    return units.filter(({ volumeTitle }) => volumeTitle === title).length || end - start + 1
  }
  return {
    project: projectOf(projectTitle.trim() || '导入集纲', projectKind),
    preface,
    outlineVolumes: volumes.map(({ title, introduction }, sortOrder) => ({
      id: volumeIdOf(title),
      title,
      wordTarget: countOf(title) ? (isDrama ? `${countOf(title)}集` : `约 ${countOf(title)} 章`) : '',
      summary: introduction || `从《${fileName}》导入的大纲分组。`,
      sortOrder,
    })),
    outlineItems: units.map(({ title, content, conflict, volumeTitle }, sortOrder) => ({
      id: `import-outline-${sortOrder + 1}`,
      volumeId: volumeIdOf(volumeTitle),
      title,
      wordTarget: String(isDrama ? 1000 : Math.max(2000, countTextCharacters(content))),
      conflict,
      summary: content,
      status: 'planned',
      sortOrder,
    })),
  }
}
