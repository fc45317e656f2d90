import type { IpExportFormat, IpReportQuery } from '@shared/ip-monitor/report'
import { type IpMonitorSettings, validateIpSettings } from '@shared/ip-monitor/settings'
import { exportIpReport } from '../reports/export'
import { createReportIndex } from '../reports/index-table'
import { createReports } from '../reports/query'
import { createBaselineStore } from './baseline'
import { createCloudStore } from './cloud'
import { readIpSettings, writeConfig } from './config'
import { openIpDatabase } from './open'
import { createRuns } from './runs'
import { createScans } from './scans'

export type IpMonitorStore = ReturnType<typeof openIpMonitorStore>

/** The monitor's database. Only its worker thread opens it. */
export function openIpMonitorStore(path: string) {
  const db = openIpDatabase(path)
  const index = createReportIndex(db)
  const cloud = createCloudStore(db, index.forgetReportIndex)
  const { report } = createReports(db, index)
  return {
    ...createRuns(db),
    ...createScans(db, index.forgetReportIndex),
    ...cloud,
    ...createBaselineStore(db, cloud, index.forgetReportIndex),
    report,
    export: (query: IpReportQuery, format: IpExportFormat, file: string) => exportIpReport(path, query, format, file),
    hasReports: (): boolean => db.prepare('SELECT 1 FROM reports LIMIT 1').get() !== undefined,
    settings: (): IpMonitorSettings => readIpSettings(db),
    saveSettings(value: unknown): IpMonitorSettings {
      const settings = validateIpSettings(value)
      writeConfig(db, 'settings', JSON.stringify(settings))
      return settings
    },
    close: () => void db.close(),
  }
}
