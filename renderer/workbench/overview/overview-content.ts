import type { ActivePanel } from '@renderer/store/places'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import type { ChapterRecord } from '@shared/chapters/types'
import type { ProjectRecord } from '@shared/projects/types'
import { excerptAround, matchesQuery } from '@shared/text/search'
import { type UnitWords, unitWordsOf } from '@shared/text/unit-words'
import type { ProjectWorkspace } from '@shared/workspace/types'

const MAX_QUICK_ENTRIES = 6

interface Counter {
  label: string
  value: string
  hint: string
  panel: ActivePanel
}

export interface QuickEntry {
  id: string
  type: string
  title: string
  description: string
  panel: ActivePanel
  chapter?: ChapterRecord
}

export function buildCounters(project: ProjectRecord, workspace: ProjectWorkspace): Counter[] {
  const organizations = workspace.organizations.length
  const relationships = workspace.characterRelationships.length
  const words = unitWordsOf(project.projectKind)
  return [
    { label: '累计字数', value: project.wordCount.trim() || '待统计', hint: '正文总量', panel: 'chapters' },
    { label: '角色数量', value: `${workspace.characters.length} 名`, hint: '已建角色', panel: 'characters' },
    {
      label: '关系组织',
      value: `${organizations + relationships} 项`,
      hint: `${organizations} 个组织 / ${relationships} 条关系`,
      panel: 'relations',
    },
    { label: '灵感卡片', value: `${workspace.inspirationEntries.length} 张`, hint: '可扩写素材', panel: 'inspiration' },
    { label: words.outlineItem, value: `${workspace.outlineItems.length} 条`, hint: '剧情推进', panel: 'outline' },
    {
      label: project.projectKind === 'short-drama' ? '分集剧本' : '章节草稿',
      value: `${chaptersOfBook(workspace.chapters).length} ${words.counter}`,
      hint: '创作进度',
      panel: 'chapters',
    },
  ]
}

interface QuickEntrySource {
  workspace: ProjectWorkspace
  words: UnitWords
  /** Trimmed and in lower case; empty without a search. */
  query: string
  chapterText(chapter: ChapterRecord): string
}

function* allEntries({ workspace, words, query, chapterText }: QuickEntrySource): Generator<QuickEntry> {
  const nameOf = (id: string) => workspace.characters.find((character) => character.id === id)?.name ?? '未绑定角色'
  for (const { id, title, content } of workspace.worldviewEntries)
    yield { id: `world-${id}`, type: '世界观', title, description: content, panel: 'world' }
  for (const { id, name, description } of workspace.characters)
    yield { id: `character-${id}`, type: '角色', title: name, description, panel: 'characters' }
  for (const { id, name, description } of workspace.organizations)
    yield { id: `organization-${id}`, type: '组织', title: name, description, panel: 'relations' }
  for (const { id, fromCharacterId, toCharacterId, description } of query ? workspace.characterRelationships : []) {
    const title = `${nameOf(fromCharacterId)} - ${nameOf(toCharacterId)}`
    yield { id: `relationship-${id}`, type: '关系', title, description, panel: 'relations' }
  }
  for (const { id, title, content } of workspace.inspirationEntries)
    yield { id: `inspiration-${id}`, type: '灵感', title, description: content, panel: 'inspiration' }
  for (const { id, title, summary } of workspace.outlineItems)
    yield { id: `outline-${id}`, type: words.outline, title, description: summary, panel: 'outline' }
  for (const chapter of workspace.chapters) {
    const { id, title } = chapter
    yield {
      id: `chapter-${id}`,
      type: words.unit,
      title,
      description: chapterText(chapter),
      panel: 'chapters',
      chapter,
    }
  }
}

export function pickQuickEntries(source: QuickEntrySource): QuickEntry[] {
  const picked: QuickEntry[] = []
  for (const entry of allEntries(source)) {
    if (!matchesQuery(source.query, entry.type, entry.title, entry.description)) continue
    picked.push({ ...entry, description: excerptAround(entry.description, source.query) })
    if (picked.length === MAX_QUICK_ENTRIES) break
  }
  return picked
}
