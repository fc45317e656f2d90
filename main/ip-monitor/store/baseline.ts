// The shared baseline: the stock of works that machines start from, so that it never counts as new.
import { sha256Of } from '@main/support/file-digests'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import type { IpCloudRelease } from '@shared/ip-monitor/feed'
import type { IpRecord } from '@shared/ip-monitor/record'
import type { createCloudStore } from './cloud'
import { counterOf, readConfig, writeConfig } from './config'

type IpSharedBaseline = Pick<IpCloudRelease, 'id' | 'day' | 'month' | 'fromMonth' | 'completed' | 'total'>

const TRIGGER = 'shared-baseline'

export function createBaselineStore(
  db: SqliteDatabase,
  cloud: ReturnType<typeof createCloudStore>,
  onReportsChanged: () => void,
) {
  const count = counterOf(db)
  const OF_REPORT = 'day = ? AND month = ? AND from_month = ?'

  /** Whether the range was synchronized on that day, by whatever but a shared baseline. */
  const attempted = (day: string, month: string, fromMonth: string): boolean =>
    count(`SELECT count(*) FROM runs WHERE ${OF_REPORT} AND trigger <> '${TRIGGER}'`, day, month, fromMonth) > 0

  const hasSharedBaseline = (id: string): boolean => readConfig(db, TRIGGER) === id

  const clearSharedBaselineStage = (): void => void db.exec('DROP TABLE IF EXISTS temp.shared_baseline_stage')

  function finishSharedBaseline(baseline: IpSharedBaseline): void {
    const { id, day, month, fromMonth, completed, total } = baseline
    if (count('SELECT count(*) FROM shared_baseline_stage') !== total) throw new Error('共享基线条数不符')
    inTransaction(db, () => {
      db.exec('INSERT OR IGNORE INTO versions SELECT hash, payload FROM shared_baseline_stage')
      db.prepare(`
        INSERT INTO entries SELECT id, hash, ?, 1 FROM shared_baseline_stage WHERE 1
        ON CONFLICT (id) DO UPDATE SET baseline = 1`).run(day)
      if (!count(`SELECT count(*) FROM reports WHERE ${OF_REPORT}`, day, month, fromMonth)) {
        db.prepare(`
          INSERT INTO snapshots SELECT ?, ?, ?, id, hash, 'baseline' FROM shared_baseline_stage ORDER BY id`).run(
          day,
          month,
          fromMonth,
        )
        db.prepare('INSERT INTO reports VALUES (?, ?, ?, 1)').run(day, month, fromMonth)
        db.prepare(`
          INSERT INTO runs (day, month, from_month, status, started, finished, total, baseline, trigger)
          VALUES (?, ?, ?, 'success', ?, ?, ?, 1, '${TRIGGER}')`).run(
          day,
          month,
          fromMonth,
          completed,
          completed,
          total,
        )
      }
      writeConfig(db, TRIGGER, id)
    })
    onReportsChanged()
  }

  /** Lets a machine that holds the shared baseline follow the feed from there, without loading the stock again. */
  function adoptCloudSeed(seed: IpCloudRelease): void {
    const { id, day, month, fromMonth, total } = seed
    const stored = count(`SELECT count(*) FROM snapshots WHERE ${OF_REPORT}`, day, month, fromMonth)
    if (cloud.cloudHead(seed) || !hasSharedBaseline(id) || attempted(day, month, fromMonth) || stored !== total) return
    cloud.beginCloudStage()
    try {
      db.prepare(`
        INSERT INTO cloud_stage SELECT s.id, 'upsert', s.hash, v.payload, s.day, '', 1
        FROM snapshots s JOIN versions v ON v.hash = s.hash WHERE ${OF_REPORT}`).run(day, month, fromMonth)
      cloud.commitCloud(seed, true)
    } finally {
      cloud.clearCloudStage()
    }
  }

  return {
    hasSharedBaseline,
    beginSharedBaseline: (): void =>
      void db.exec(`
        CREATE TEMP TABLE IF NOT EXISTS shared_baseline_stage (id TEXT PRIMARY KEY, hash TEXT NOT NULL, payload TEXT NOT NULL);
        DELETE FROM shared_baseline_stage;`),
    stageSharedBaseline(records: readonly IpRecord[]): void {
      const add = db.prepare('INSERT INTO shared_baseline_stage VALUES (?, ?, ?)')
      inTransaction(db, () => {
        for (const record of records) {
          const payload = JSON.stringify(record)
          add.run(record.id, sha256Of(payload), payload)
        }
      })
    },
    finishSharedBaseline,
    clearSharedBaselineStage,
    adoptCloudSeed,
  }
}
