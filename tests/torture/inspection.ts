// What a start finds.
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { openDatabase } from '@main/support/sqlite'
import { ASSET_KINDS, type AssetKind } from '@shared/assets/kinds'
import { isPlaceholderSummary } from '@shared/chapters/outline-summary'
import { textFingerprint } from '@shared/text/fingerprint'
import { getChapterCharacterCount, getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { storedFile } from '../harness/assets'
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
export const storyboardPlace = (chapter: string) => placeOf(chapter, 'storyboard')
export const assetPlace = (book: string, { label }: AssetKind, name: string) => placeOf(book, label, name)
export const picturePlace = (asset: string, bytes: Buffer) =>
  placeOf(asset, `picture ${createHash('sha256').update(bytes).digest('hex').slice(0, 12)}`)
/** Texts beside those that are read as books, by what their forms call them. */
export const FORM_TEXTS = {
  角色简介: { list: 'characters', table: 'characters', field: 'description', column: 'description' },
  基础外型描述: {
    list: 'characters',
    table: 'characters',
    field: 'appearanceDescription',
    column: 'appearance_description',
  },
  场景说明: { list: 'sceneLocations', table: 'scene_locations', field: 'description', column: 'description' },
  视觉描述: {
    list: 'sceneLocations',
    table: 'scene_locations',
    field: 'visualDescription',
    column: 'visual_description',
  },
  章节摘要: { list: 'chapters', table: 'chapters', field: 'summary', column: 'summary' },
  '去 AI 版正文': { list: 'chapters', table: 'chapters', field: 'humanizedContent', column: 'humanized_content' },
} as const
export type FormText = keyof typeof FORM_TEXTS
/** In a card or a chapter. */
export const formTextPlace = (record: string, text: FormText) => placeOf(record, `text ${text}`)
/** What the pages have in their memory from the start. */
const isInPage = (place: string) => !/ \/ (?:version|picture|text) /.test(place)

const CHAPTERS = 'chapters JOIN projects ON projects.id = chapters.project_id'
const NAMES = 'projects.title AS book, chapters.title AS chapter'

function readAssets(studio: Studio, kind: AssetKind): Facts {
  const facts: Facts = new Map()
  const assets = studio.query<{ book: string; name: string; images: string }>(
    `SELECT projects.title AS book, name, ${kind.column} AS images
      FROM ${kind.table} AS asset JOIN projects ON projects.id = asset.project_id`,
  )
  for (const { book, name, images } of assets) {
    const place = assetPlace(book, kind, name)
    facts.set(place, PRESENT)
    for (const image of JSON.parse(images) as string[]) {
      const file = storedFile(studio.userDataDir, image)
      if (existsSync(file)) facts.set(picturePlace(place, readFileSync(file)), PRESENT)
      else facts.set(placeOf(place, `picture ${image}`), 'listed, but there is no such file')
    }
  }
  return facts
}

function readFormTexts(studio: Studio): Facts {
  const facts: Facts = new Map()
  for (const [label, { table, column }] of Object.entries(FORM_TEXTS) as [FormText, (typeof FORM_TEXTS)[FormText]][]) {
    const kind = Object.values(ASSET_KINDS).find((each) => each.table === table)
    const rows = studio.query<{ book: string; name: string; text: string | null }>(
      `SELECT projects.title AS book, record.${kind ? 'name' : 'title'} AS name, record.${column} AS text
        FROM ${table} AS record JOIN projects ON projects.id = record.project_id`,
    )
    for (const { book, name, text } of rows) {
      const record = kind ? assetPlace(book, kind, name) : placeOf(book, name)
      if (text && !isPlaceholderSummary(text)) facts.set(formTextPlace(record, label), text)
    }
  }
  return facts
}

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
  const storyboards = studio.query<TextRow>(
    `SELECT ${NAMES}, document.content
      FROM ${CHAPTERS} JOIN chapter_parallel_documents AS document ON chapter_id = chapters.id`,
  )
  for (const { book, chapter, content } of storyboards) {
    facts.set(storyboardPlace(placeOf(book, chapter)), getPlainTextFromEditorContent(content))
  }
  const assets = Object.values(ASSET_KINDS).flatMap((kind) => [...readAssets(studio, kind)])
  return new Map([...facts, ...assets, ...readFormTexts(studio)])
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
  'storyboards without a chapter': `SELECT title FROM chapter_parallel_documents
    WHERE chapter_id NOT IN (SELECT id FROM chapters)`,
  'characters stored twice': 'SELECT name FROM characters GROUP BY project_id, name HAVING count(*) > 1',
}

/** The jobs of the AI have databases of their own. */
function damagedJobDatabases({ userDataDir }: Studio): string[] {
  const folder = join(userDataDir, 'data')
  return readdirSync(folder)
    .filter((name) => name.endsWith('.sqlite'))
    .filter((name) => {
      const db = openDatabase(join(folder, name), { readonly: true })
      try {
        return db.pragma('integrity_check', { simple: true }) !== 'ok'
      } finally {
        db.close()
      }
    })
}

export function unsoundness(studio: Studio): string[] {
  const miscounted = studio
    .query<{ title: string; content: string; word_count: number }>('SELECT title, content, word_count FROM chapters')
    .filter((row) => row.word_count !== getChapterCharacterCount(row.content))
    .map(({ title }) => title)
  const findings = Object.entries(SOUNDNESS).map(([name, sql]) => [name, studio.query(sql)] as const)
  return [
    ...findings,
    ['wrong lengths', miscounted] as const,
    ['damaged job databases', damagedJobDatabases(studio)] as const,
  ]
    .filter(([, rows]) => rows.length > 0)
    .map(([name, rows]) => `${name}: ${JSON.stringify(rows.slice(0, 5))}`)
}

/** What is stored is of no use unless the page gets it. Texts are compared when a chapter is opened. */
export async function faultsInPage({ page }: Studio, stored: Facts): Promise<string[]> {
  const kinds = Object.values(ASSET_KINDS).map(({ collection, label }) => ({ collection, label }))
  const { error, paths } = await page.evaluate<{ error: string | null; paths: string[][] }>(`(async (store) => ({
    held: await Promise.all(store.projects.map(({ id }) => store.ensureProjectWorkspace(id))),
    error: store.persistenceError,
    paths: store.projects.flatMap(({ id, title }) => {
      const book = store.projectWorkspaces[id]
      const chapters = new Map(book.chapters.map((chapter) => [chapter.id, [title, chapter.title]]))
      const storyboards = book.chapterParallelDocuments.map(({ chapterId }) => [...chapters.get(chapterId), 'storyboard'])
      const assets = ${JSON.stringify(kinds)}.flatMap(({ collection, label }) =>
        book[collection].map(({ name }) => [title, label, name]))
      return [[title], ...chapters.values(), ...storyboards, ...assets]
    }),
  }))(${APP_STORE})`)
  const shown = new Set(paths.map((path) => placeOf(...path)))
  const missing = [...stored.keys()].filter((place) => isInPage(place) && !shown.has(place))
  return [
    ...(error ? [`the page reports: ${error}`] : []),
    ...missing.map((place) => `${place}: stored, but not in the page`),
    ...[...shown].filter((place) => !stored.has(place)).map((place) => `${place}: in the page, but not stored`),
  ]
}
