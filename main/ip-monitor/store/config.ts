import type { SqliteDatabase } from '@main/support/sqlite'
import {
  defaultIpSettings,
  type IpMonitorSettings,
  type IpRange,
  validateIpSettings,
} from '@shared/ip-monitor/settings'

export const ipCloudScope = ({ month, fromMonth }: IpRange): string => `${month}:${fromMonth}`

export function readConfig(db: SqliteDatabase, key: string): string {
  return db.prepare<[string], string>('SELECT value FROM config WHERE key = ?').pluck().get(key) ?? ''
}

export function writeConfig(db: SqliteDatabase, key: string, value: string): void {
  db.prepare('INSERT OR REPLACE INTO config VALUES (?, ?)').run(key, value)
}

export const counterOf =
  (db: SqliteDatabase) =>
  (sql: string, ...values: unknown[]): number =>
    db
      .prepare<unknown[], number>(sql)
      .pluck()
      .get(...values) ?? 0

/** Throws when the stored rules are not valid. */
export function readIpSettings(db: SqliteDatabase): IpMonitorSettings {
  const stored = readConfig(db, 'settings')
  return stored ? validateIpSettings(JSON.parse(stored)) : defaultIpSettings()
}
