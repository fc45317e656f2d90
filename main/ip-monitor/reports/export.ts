import { writeFileAtomic } from '@main/support/atomic-file'
import { openDatabase } from '@main/support/sqlite'
import type { IpExportFormat, IpReportQuery } from '@shared/ip-monitor/report'
import { readIpSettings } from '../store/config'
import { createReportIndex } from './index-table'
import { createReports } from './query'
import { renderIpChunks } from './render'

const PIECE_LENGTH = 65_536

async function* inPieces(chunks: Iterable<string>): AsyncGenerator<Buffer> {
  let piece = ''
  for (const chunk of chunks) {
    piece += chunk
    if (piece.length < PIECE_LENGTH) continue
    yield Buffer.from(piece)
    piece = ''
  }
  yield Buffer.from(piece)
}

/** Writes every row that passes the filters, and answers their number. */
export async function exportIpReport(
  database: string,
  query: IpReportQuery,
  format: IpExportFormat,
  path: string,
): Promise<number> {
  // Its own connection with its own index: the pages asked for meanwhile may show another report.
  const db = openDatabase(database, { readonly: true })
  try {
    const reports = createReports(db, createReportIndex(db))
    const report = reports.report(query)
    if (!report.day) throw new Error('还没有成功同步的日报')
    const chunks = renderIpChunks(report, readIpSettings(db), format, reports.allRows(query))
    await writeFileAtomic(path, inPieces(chunks))
    return report.count
  } finally {
    db.close()
  }
}
