// The published feed's releases: staged line by line, then committed as the day's report.
import { sha256Of } from '@main/support/file-digests'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { chinaDay } from '@shared/ip-monitor/calendar'
import type { IpCloudChange, IpCloudRelease } from '@shared/ip-monitor/feed'
import type { IpRange } from '@shared/ip-monitor/settings'
import { counterOf, ipCloudScope, readConfig, writeConfig } from './config'

export function createCloudStore(db: SqliteDatabase, onReportsChanged: () => void) {
  const count = counterOf(db)
  const stagedCount = (op: IpCloudChange['op']) => count('SELECT count(*) FROM cloud_stage WHERE op = ?', op)

  function cloudHead(range: IpRange): IpCloudRelease | undefined {
    const find = 'SELECT release FROM cloud_heads WHERE scope = ?'
    const release = db.prepare<[string], string>(find).pluck().get(ipCloudScope(range))
    return release === undefined ? undefined : JSON.parse(release)
  }

  function beginCloudStage(): void {
    db.exec(`
      CREATE TEMP TABLE IF NOT EXISTS cloud_stage (
        id TEXT PRIMARY KEY, op TEXT NOT NULL, hash TEXT, payload TEXT, first_day TEXT, changed_day TEXT,
        baseline INTEGER
      );
      DELETE FROM cloud_stage;`)
  }

  const clearCloudStage = () => void db.exec('DROP TABLE IF EXISTS temp.cloud_stage')

  function stageCloud(changes: readonly IpCloudChange[]): void {
    const add = db.prepare('INSERT INTO cloud_stage VALUES (?, ?, ?, ?, ?, ?, ?)')
    inTransaction(db, () => {
      for (const change of changes) {
        if (change.op === 'remove') {
          add.run(change.id, 'remove', null, null, null, null, null)
          continue
        }
        const { record, firstDay, changedDay, baseline } = change.item
        const payload = JSON.stringify(record)
        add.run(record.id, 'upsert', sha256Of(payload), payload, firstDay, changedDay, Number(baseline))
      }
    })
  }

  function applyStage(scope: string, full: boolean): void {
    const isUnknown = `op = 'remove' AND id NOT IN (SELECT id FROM cloud_items WHERE scope = ?)`
    if (full) db.prepare('DELETE FROM cloud_items WHERE scope = ?').run(scope)
    else if (count(`SELECT count(*) FROM cloud_stage WHERE ${isUnknown}`, scope))
      throw new Error('云端增量移除记录与本机不一致')
    db.exec("INSERT OR IGNORE INTO versions SELECT hash, payload FROM cloud_stage WHERE op = 'upsert'")
    const removed = "SELECT id FROM cloud_stage WHERE op = 'remove'"
    db.prepare(`DELETE FROM cloud_items WHERE scope = ? AND id IN (${removed})`).run(scope)
    db.prepare(`
      INSERT OR REPLACE INTO cloud_items
      SELECT ?, id, hash, first_day, changed_day, baseline FROM cloud_stage WHERE op = 'upsert' ORDER BY id`).run(scope)
  }

  function writeReport(release: IpCloudRelease, scope: string, trigger: string): void {
    const { day, month, fromMonth, completed, total } = release
    const report = { day, month, fromMonth, scope }
    const ofReport = 'day = :day AND month = :month AND from_month = :fromMonth'
    db.prepare(`DELETE FROM snapshots WHERE ${ofReport}`).run(report)
    db.prepare(`
      INSERT INTO snapshots SELECT :day, :month, :fromMonth, id, hash,
        CASE WHEN first_day = :day THEN iif(baseline, 'baseline', 'new')
          WHEN changed_day = :day THEN 'changed' ELSE 'existing' END
      FROM cloud_items WHERE scope = :scope ORDER BY id`).run(report)
    const hasBaseline = count(
      "SELECT EXISTS (SELECT 1 FROM snapshots WHERE day = ? AND month = ? AND from_month = ? AND event = 'baseline')",
      day,
      month,
      fromMonth,
    )
    db.prepare('INSERT OR REPLACE INTO reports VALUES (?, ?, ?, ?)').run(day, month, fromMonth, hasBaseline)
    db.prepare(`
      INSERT INTO entries SELECT id, hash, first_day, baseline FROM cloud_items WHERE scope = ?
      ON CONFLICT (id) DO UPDATE
      SET first_day = min(first_day, excluded.first_day), baseline = max(baseline, excluded.baseline)
      WHERE excluded.first_day < first_day OR excluded.baseline > baseline`).run(scope)
    db.prepare(`
      INSERT INTO runs (day, month, from_month, status, started, finished, total, baseline, trigger)
      VALUES (?, ?, ?, 'success', ?, ?, ?, ?, ?)`).run(
      day,
      month,
      fromMonth,
      completed,
      completed,
      total,
      hasBaseline,
      `cloud-${trigger}`,
    )
  }

  /** A collector's own scan of the day that ended after the release was made. */
  function hasNewerReport({ day, month, fromMonth, completed }: IpCloudRelease): boolean {
    const newer = `SELECT count(*) FROM runs
      WHERE status = 'success' AND day = ? AND month = ? AND from_month = ? AND finished > ?`
    return count(newer, day, month, fromMonth, completed) > 0
  }

  /** Makes the staged changes the range's newest release and the day's report, all or nothing. */
  function commitCloud(release: IpCloudRelease, full: boolean, trigger = 'manual'): void {
    const { total, delta } = release
    const scope = ipCloudScope(release)
    if (!full && (!delta || cloudHead(release)?.id !== delta.from))
      throw new Error('云端增量起点与本机版本不一致，未修改日报')
    const expected = full ? { upserts: total, removes: 0 } : delta
    if (stagedCount('upsert') !== expected?.upserts || stagedCount('remove') !== expected.removes)
      throw new Error('云端数据条数不完整，未修改日报')

    inTransaction(db, () => {
      applyStage(scope, full)
      if (count('SELECT count(*) FROM cloud_items WHERE scope = ?', scope) !== total)
        throw new Error('云端增量应用后数量不一致，未修改日报')
      if (!hasNewerReport(release)) writeReport(release, scope, trigger)
      db.prepare('INSERT OR REPLACE INTO cloud_heads VALUES (?, ?)').run(scope, JSON.stringify(release))
    })
    onReportsChanged()
  }

  return {
    /** The release that the range was last brought to. */
    cloudHead,
    /** The changes of one release wait in a table of the connection, which the caller drops whatever happens. */
    beginCloudStage,
    stageCloud,
    commitCloud,
    clearCloudStage,
    /** Notes that the feed was looked at for the range. */
    cloudChecked: (range: IpRange, time = new Date()): void =>
      writeConfig(db, `cloud-checked:${ipCloudScope(range)}`, time.toISOString()),
    cloudLastChecked: (range: IpRange): string => readConfig(db, `cloud-checked:${ipCloudScope(range)}`),
    markCloudAttempt: (range: IpRange): void => writeConfig(db, `cloud-attempt:${ipCloudScope(range)}`, chinaDay()),
    cloudAttemptedToday: (range: IpRange): boolean =>
      readConfig(db, `cloud-attempt:${ipCloudScope(range)}`) === chinaDay(),
  }
}
