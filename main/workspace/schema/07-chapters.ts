import type { SqliteDatabase } from '@main/support/sqlite'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { asText } from '@shared/values'
import { addMissingColumns, columnNames, INTEGER, OVERRIDES, TEXT, textOr } from './columns'

const COLUMNS = {
  outline_item_id: TEXT,
  summary: textOr('待补充章节摘要'),
  status: textOr('draft'),
  word_target: textOr('预估 3000字'),
  asset_association_overrides_json: OVERRIDES,
  word_count: INTEGER,
  humanized_content: TEXT,
}

export function ensureChapterColumns(db: SqliteDatabase): void {
  addMissingColumns(db, 'chapters', COLUMNS, (added) => {
    db.function('chapter_character_count', (content) => getChapterCharacterCount(asText(content)))
    if (added.includes('word_count')) db.exec('UPDATE chapters SET word_count = chapter_character_count(content)')
    // Old versions put the de-AI text in the body's place and the author's own text aside.
    if (added.includes('humanized_content') && columnNames(db, 'chapters').includes('humanize_source_content')) {
      db.exec(`UPDATE chapters SET humanized_content = coalesce(content, ''), content = humanize_source_content,
        word_count = chapter_character_count(humanize_source_content) WHERE trim(humanize_source_content) <> ''`)
    }
  })
}
