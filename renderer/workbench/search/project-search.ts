import type { ActivePanel } from '@renderer/store/places'
import type { ChapterRecord } from '@shared/chapters/types'
import { collapseWhitespace } from '@shared/text/plain-text'
import { excerptAround, searchForm } from '@shared/text/search'
import type { UnitWords } from '@shared/text/unit-words'
import type { ProjectWorkspace } from '@shared/workspace/types'

const SUMMARY_LENGTH = 140

interface SearchHit {
  id: string
  meta: string
  title: string
  /** Cut out when it is asked for: only the rows in view show theirs. */
  readonly summary: string
}

interface SearchGroup {
  panel: ActivePanel
  label: string
  items: SearchHit[]
}

/** Where a hit leads. */
export interface SearchResult {
  panel: ActivePanel
  entityId: string
}

interface Searched extends Omit<SearchHit, 'summary'> {
  /** The first is shown when only the title matches. */
  texts: string[]
}

interface SearchSource {
  workspace: ProjectWorkspace
  words: UnitWords
  chapterText(chapter: ChapterRecord): string
}

/** Folded once, since every letter that is typed asks for all of them. */
function foldTexts({ title, texts: written, ...hit }: Searched) {
  const texts = written.map(collapseWhitespace)
  return { hit: { ...hit, title }, texts, foldedTitle: searchForm(title), foldedTexts: texts.map(searchForm) }
}

/** Answers the hits of a normalized query. Groups without one are left out. */
export function createProjectSearch({ workspace, words, chapterText }: SearchSource): (query: string) => SearchGroup[] {
  const volumeTitles = new Map(workspace.outlineVolumes.map(({ id, title }) => [id, title]))
  const volumeOf = (volumeId: string) => volumeTitles.get(volumeId) ?? ''

  function group(panel: ActivePanel, label: string, searched: Searched[]): (query: string) => SearchGroup {
    const records = searched.map(foldTexts)
    return (query) => {
      const items = records.flatMap(({ hit, texts, foldedTitle, foldedTexts }) => {
        const at = foldedTexts.findIndex((text) => text.includes(query))
        if (at < 0 && !foldedTitle.includes(query)) return []
        const text = texts[at] ?? texts.find(Boolean) ?? ''
        return {
          ...hit,
          get summary() {
            return excerptAround(text, query, SUMMARY_LENGTH)
          },
        }
      })
      return { panel, label, items }
    }
  }

  const { worldviewEntries, characters, sceneLocations, propItems, inspirationEntries, outlineItems, chapters } =
    workspace
  const names = new Map(characters.map(({ id, name }) => [id, name]))
  const groups = [
    group(
      'world',
      '世界观',
      worldviewEntries.map(({ id, type, title, content }) => ({ id, meta: type, title, texts: [content, type] })),
    ),
    group(
      'characters',
      '角色',
      characters.map(({ id, role, name, description, appearanceDescription, tags }) => ({
        id,
        meta: role,
        title: name,
        texts: [description, appearanceDescription, role, ...tags.map(({ label }) => label)],
      })),
    ),
    group(
      'scenes',
      '场景',
      sceneLocations.map(({ id, type, name, description, visualDescription }) => ({
        id,
        meta: type,
        title: name,
        texts: [description, visualDescription, type],
      })),
    ),
    group(
      'props',
      '道具',
      propItems.map(({ id, type, name, aliases, description, storyFunction, visualDescription, tags }) => ({
        id,
        meta: type,
        title: name,
        texts: [description, storyFunction, visualDescription, type, ...aliases, ...tags],
      })),
    ),
    group(
      'relations',
      '角色关系',
      workspace.characterRelationships.map(({ id, type, description, fromCharacterId, toCharacterId }) => ({
        id,
        meta: type,
        title: [fromCharacterId, toCharacterId]
          .map((characterId) => names.get(characterId) ?? '未绑定角色')
          .join(' - '),
        texts: [description, type],
      })),
    ),
    group(
      'relations',
      '组织',
      workspace.organizations.map(({ id, type, name, description, motto }) => ({
        id,
        meta: type,
        title: name,
        texts: [description, motto, type],
      })),
    ),
    group(
      'threads',
      '剧情线索',
      workspace.plotThreads.map(({ id, status, title, description, tags }) => ({
        id,
        meta: status === 'open' ? '待收尾' : '已收尾',
        title,
        texts: [description, ...tags],
      })),
    ),
    group(
      'inspiration',
      '灵感',
      inspirationEntries.map(({ id, type, title, content, tags }) => ({
        id,
        meta: type,
        title,
        texts: [content, type, ...tags],
      })),
    ),
    group(
      'outline',
      words.volume,
      workspace.outlineVolumes.map(({ id, title, wordTarget, summary }) => ({
        id,
        meta: wordTarget,
        title,
        texts: [summary],
      })),
    ),
    group(
      'outline',
      words.outline,
      outlineItems.map(({ id, volumeId, title, summary, conflict }) => ({
        id,
        meta: volumeOf(volumeId),
        title,
        texts: [summary, conflict],
      })),
    ),
    group(
      'chapters',
      words.unit,
      chapters.map((chapter) => ({
        id: chapter.id,
        meta: volumeOf(chapter.volumeId),
        title: chapter.title,
        texts: [chapterText(chapter), chapter.summary],
      })),
    ),
  ]
  return (query) => (query ? groups.map((find) => find(query)).filter(({ items }) => items.length > 0) : [])
}

/** The text in pieces; those at odd places are what was searched for. */
export function splitAtHits(text: string, query: string): string[] {
  if (!query) return [text]
  let position = 0
  return searchForm(text)
    .split(query)
    .flatMap((between, index) => (index === 0 ? [between.length] : [query.length, between.length]))
    .map((length) => {
      position += length
      return text.slice(position - length, position)
    })
}
