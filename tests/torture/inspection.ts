// What a start finds.
import { textFingerprint } from '@shared/text/fingerprint'
import { getChapterCharacterCount, getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { APP_STORE } from '../harness/interface'
import type { Studio } from '../harness/studio'
import { type Facts, placeOf } from './ledger'

interface TextRow {
  book: string
  chapter: string
  content: string
}

export const PRESENT = 'present'
export const versionPlace = (chapter: string, text: string) => placeOf(chapter, `version ${textFingerprint(text)}`)

const CHAPTERS = 'chapters JOIN projects ON projects.id = chapters.project_id'
const NAMES = 'projects.title AS book, chapters.title AS chapter'

export function readFacts(studio: Studio): Facts {
  const facts: Facts = new Map()
  for (const { title } of studio.query<{ title: string }>('SELECT title FROM projects')) facts.set(title, PRESENT)
  for (const { book, chapter, content } of studio.query<TextRow>(`SELECT ${NAMES}, content FROM ${CHAPTERS}`)) {
    facts.set(placeOf(book, chapter), getPlainTextFromEditorContent(content))
  }
  const versions = studio.query<TextRow>(
    `SELECT ${NAMES}, version.content FROM ${CHAPTERS} JOIN chapter_versions AS version ON chapter_id = chapters.id`,
  )
  for (const { book, chapter, content } of versions) {
    facts.set(versionPlace(placeOf(book, chapter), getPlainTextFromEditorContent(content)), PRESENT)
  }
  return facts
}

/** Each query answers what is wrong, and nothing for a sound database. */
const SOUNDNESS = {
  integrity: `SELECT * FROM pragma_integrity_check WHERE integrity_check <> 'ok'`,
  'foreign keys': 'SELECT * FROM pragma_foreign_key_check',
  'books stored twice': 'SELECT title FROM projects GROUP BY title HAVING count(*) > 1',
  'chapters stored twice': 'SELECT title FROM chapters GROUP BY project_id, title HAVING count(*) > 1',
  'chapters without a book': 'SELECT title FROM chapters WHERE project_id NOT IN (SELECT id FROM projects)',
  'chapters without a volume': `SELECT title FROM chapters
    WHERE (project_id, volume_id) NOT IN (SELECT project_id, id FROM outline_volumes)`,
  'versions without a chapter': 'SELECT title FROM chapter_versions WHERE chapter_id NOT IN (SELECT id FROM chapters)',
}

export function unsoundness(studio: Studio): string[] {
  const miscounted = studio
    .query<{ title: string; content: string; word_count: number }>('SELECT title, content, word_count FROM chapters')
    .filter((row) => row.word_count !== getChapterCharacterCount(row.content))
    .map(({ title }) => title)
  const findings = Object.entries(SOUNDNESS).map(([name, sql]) => [name, studio.query(sql)] as const)
  return [...findings, ['wrong lengths', miscounted] as const]
    .filter(([, rows]) => rows.length > 0)
    .map(([name, rows]) => `${name}: ${JSON.stringify(rows.slice(0, 5))}`)
}

/** What is stored is of no use unless the page has it. Texts are compared when a chapter is opened. */
export async function faultsInPage({ page }: Studio, stored: Facts): Promise<string[]> {
  const { error, paths } = await page.evaluate<{ error: string | null; paths: string[][] }>(`((store) => ({
    error: store.persistenceError,
    paths: store.projects.flatMap(({ id, title }) =>
      [[title], ...store.projectWorkspaces[id].chapters.map((chapter) => [title, chapter.title])]),
  }))(${APP_STORE})`)
  const shown = paths.map((path) => placeOf(...path))
  const missing = [...stored.keys()].filter((place) => !place.includes('version ') && !shown.includes(place))
  return [
    ...(error ? [`the page reports: ${error}`] : []),
    ...missing.map((place) => `${place}: stored, but not in the page`),
    ...shown.filter((place) => !stored.has(place)).map((place) => `${place}: in the page, but not stored`),
  ]
}
