import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, LIST, NOTHING, TEXT, textOr } from './columns'

export function ensureProjectColumns(db: SqliteDatabase): void {
  addMissingColumns(db, 'projects', {
    storyboard_creative_json: NOTHING,
    novel_length: textOr('long'),
    project_kind: textOr('novel'),
    writing_style_preset_id: textOr('cinematic-cool'),
    writing_style_prompt: TEXT,
    chapter_assistant_templates_json: LIST,
    novel_workflow_stages_json: LIST,
    project_skills_json: LIST,
    target_platform: TEXT,
    drama_mode: textOr('domestic'),
    drama_language: textOr('zh-CN'),
    cover_history_json: LIST,
    reference_works_json: LIST,
  })
}
