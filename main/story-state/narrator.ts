// Who 我 is in a novel that is told in the first person.
import type { SqliteDatabase } from '@main/support/sqlite'
import { readCast } from '@main/workspace/cast'
import { readStoredChapterBody } from '@main/workspace/chapters'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { isLead } from '@shared/characters/attractiveness'
import { normalizeCharacterTags } from '@shared/characters/tags'
import { findNarrator, isDeclaredNarrator, isToldByMe } from '@shared/episodes/narrator'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { parseJson } from '@shared/values'

const NEIGHBOURS = 4

const CARDS = `SELECT id, role, description, tags_json,
    iif(json_valid(character_profile_json), character_profile_json ->> '$.importance', '') AS importance
  FROM characters WHERE project_id = ?`
const BEFORE = `SELECT id, title FROM (
    SELECT id, title, row_number() OVER (ORDER BY sort_order, rowid) AS place FROM chapters WHERE project_id = ?)
  WHERE place < ? ORDER BY place DESC LIMIT ${NEIGHBOURS}`

function readPossibleNarrators(db: SqliteDatabase, projectId: string) {
  const cards = new Map(
    statement(db, CARDS)
      .all(projectId)
      .map(({ id, ...card }) => [id, card]),
  )
  return readCast(db, projectId).map((person) => {
    const { role, description, tags_json, importance } = cards.get(person.id) ?? {}
    return {
      ...person,
      isDeclared: isDeclaredNarrator(...[role, description, tags_json].map((cell) => cellText(cell))),
      isLead: isLead({ importance, role: cellText(role), tags: normalizeCharacterTags(parseJson(tags_json)) }),
    }
  })
}

/** The name on the card of whom 我 means in the text; without one, in the chapters right before the place. */
export function narratorNear(
  db: SqliteDatabase,
  projectId: string,
  place: number | undefined,
  text = '',
): string | undefined {
  if (place === undefined || (text && !isToldByMe(text))) return undefined
  const before = statement(db, BEFORE)
    .all(projectId, place)
    .map(
      ({ id, title }) =>
        `${cellText(title)}\n${getPlainTextFromEditorContent(readStoredChapterBody(db, projectId, cellText(id)))}`,
    )
  if (!text && !isToldByMe(before[0] ?? '')) return undefined
  const cast = readPossibleNarrators(db, projectId)
  const own = text ? findNarrator([text], cast) : undefined
  return (own ?? findNarrator(text ? [text, ...before] : before, cast))?.name
}
