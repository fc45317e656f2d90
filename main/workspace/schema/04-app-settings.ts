import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, INTEGER, LIST, OBJECT, TEXT, textOr } from './columns'

export function ensureAppSettingsColumns(db: SqliteDatabase): void {
  addMissingColumns(db, 'app_settings', {
    model: textOr('deepseek-chat'),
    ui_scale: 'REAL NOT NULL DEFAULT 1',
    dark_mode: INTEGER,
    dark_mode_style: textOr('standard'),
    temperature: 'REAL',
    top_p: 'REAL',
    image_provider: TEXT,
    ai_profiles_json: LIST,
    active_ai_profile_id: TEXT,
    image_model: TEXT,
    image_api_key: TEXT,
    image_base_url: TEXT,
    video_provider: textOr('duskmere-cloud-video'),
    video_model: textOr('qwen3.6-plus'),
    feishu_json: OBJECT,
    ai_timeout_seconds: 'REAL',
  })
  db.exec("UPDATE app_settings SET feishu_json = '{}' WHERE feishu_json IS NOT '{}'")
}
