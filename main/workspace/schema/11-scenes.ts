import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, LIST, OBJECT, TEXT, textOr } from './columns'

export function ensureSceneFamilyColumns(db: SqliteDatabase): void {
  addMissingColumns(db, 'scene_families', {
    spatial_blueprint_json: OBJECT,
    color_palette_mode: textOr('inherit'),
    color_palette_images_json: LIST,
    color_palette_prompt: TEXT,
  })
}

export function ensureSceneLocationColumns(db: SqliteDatabase): void {
  addMissingColumns(db, 'scene_locations', {
    identity_key: TEXT,
    visual_description: TEXT,
    scene_images_json: LIST,
    color_palette_images_json: LIST,
    color_palette_prompt: TEXT,
    color_palette_mode: textOr('inherit'),
    family_id: TEXT,
    family_role: TEXT,
    asset_state_json: OBJECT,
    source_refs_json: LIST,
  })
}
