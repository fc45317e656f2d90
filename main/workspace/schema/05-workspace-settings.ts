import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, INTEGER, NOTHING, TEXT, textOr } from './columns'

export function ensureWorkspaceSettingsColumns(db: SqliteDatabase): void {
  addMissingColumns(db, 'project_workspace_settings', {
    scene_graph_auto_mode_enabled: INTEGER,
    prop_unified_prefix: TEXT,
    visual_style_profile_json: NOTHING,
    asset_extraction_state_json: textOr('{"characters":{},"scenes":{},"props":{}}'),
    fusion_workspace_json: NOTHING,
  })
}
