import type { SqliteDatabase } from '@main/support/sqlite'
import { asList, isRecord, parseJson } from '@shared/values'

/** Keys are never stored. Those of an old file are never read either, and would go into every backup. */
export function clearStoredApiKeys(db: SqliteDatabase): void {
  db.exec("UPDATE app_settings SET api_key = '', image_api_key = '' WHERE api_key <> '' OR image_api_key <> ''")
  const profiles = asList(parseJson(db.prepare('SELECT ai_profiles_json FROM app_settings WHERE id = 1').pluck().get()))
  if (!profiles.some((profile) => isRecord(profile) && profile.apiKey)) return
  const cleared = profiles.map((profile) => (isRecord(profile) ? { ...profile, apiKey: '' } : profile))
  db.prepare('UPDATE app_settings SET ai_profiles_json = ? WHERE id = 1').run(JSON.stringify(cleared))
}
