import { IP_KIND_LABELS, IP_PREMIUM_LABELS, ipTierLabel } from '@shared/ip-monitor/record'
import { IP_EVENT_LABELS, type IpExportFormat, type IpReport, type IpReportRow } from '@shared/ip-monitor/report'
import type { IpMonitorSettings } from '@shared/ip-monitor/settings'

const amount = (value: number | null | undefined): string => String(value ?? '缺失')

const COLUMNS: ReadonlyArray<[header: string, cell: (row: IpReportRow) => string]> = [
  ['优先级', ({ tier }) => tier || '未达标'],
  ['状态', ({ event }) => IP_EVENT_LABELS[event]],
  ['IP', ({ title }) => title],
  ['作者', ({ author }) => author],
  ['类型', ({ kind }) => IP_KIND_LABELS[kind]],
  ['官网 IP 等级', ({ tierLevel }) => ipTierLabel(tierLevel)],
  ['字数', ({ words }) => amount(words)],
  ['14日在读', ({ readers }) => amount(readers)],
  ['评分', ({ score }) => amount(score)],
  ['评分人数', ({ ratingCount }) => amount(ratingCount)],
  ['被挑选', ({ selected }) => amount(selected)],
  ['题材', ({ tags }) => tags.join(' / ')],
  ['平台标注月', ({ month }) => month],
  ['依据', ({ reason }) => reason],
  ['IP ID', ({ id }) => id],
]

const headers = COLUMNS.map(([header]) => header)
const cells = (row: IpReportRow): string[] => COLUMNS.map(([, cell]) => cell(row))

const titleOf = ({ day }: IpReport) => `IP 每日监控 · ${day}`

function noteOf({ fromMonth, month, premium, stats, count, tierUnknown }: IpReport): string {
  return (
    `采集范围：${fromMonth} 起至今（报告基准月 ${month}）；精品范围：${IP_PREMIUM_LABELS[premium]}（官网精品标记，典藏单独标注）；` +
    `此范围内 ${stats.total}，网文 ${stats.novelsTotal}，短故事 ${stats.storiesTotal}；` +
    `首次发现 ${stats.added}，变化 ${stats.changed}；当前筛选 ${count} 条。` +
    `完整日报中 ${tierUnknown} 条等级待同步，包含/排除精品均暂时保留，完整同步后更新；仅看精品只展示已确认精品。` +
    '首次采集或扩大范围建立基线，新增指本机首次发现，不代表平台当天上架。'
  )
}

function ruleOf(rules: IpMonitorSettings): string {
  const excluded = rules.excluded.join('、') || '无'
  return (
    `网文在读≥${rules.novelReaders}，A档≥${rules.tierAReaders}；短故事在读≥${rules.storyReaders}；` +
    `被挑选<${rules.selectedBelow}；排除题材：${excluded}。` +
    '按当前规则筛选；排序：A/B档、都市/历史/玄幻脑洞/其他、在读与评分降序。'
  )
}

/** A spreadsheet would run a text that opens like a formula. */
function csvCell(text: string): string {
  const plain = /^\s*[=+@-]/.test(text) ? `'${text}` : text
  return `"${plain.replaceAll('"', '""')}"`
}

const csvLine = (texts: readonly string[]) => texts.map(csvCell).join(',')

function* csvChunks(rows: Iterable<IpReportRow>): Generator<string> {
  yield `\uFEFF${csvLine(headers)}`
  for (const row of rows) yield `\r\n${csvLine(cells(row))}`
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
const escapeMarkup = (text: string, characters: RegExp) => text.replace(characters, (found) => ENTITIES[found] ?? found)

const markdownCell = (text: string) =>
  escapeMarkup(text, /[&<>]/g)
    .replaceAll('|', '\\|')
    .replace(/[\r\n]/g, ' ')
const markdownLine = (texts: readonly string[]) => `| ${texts.join(' | ')} |\n`

function* markdownChunks(report: IpReport, rules: IpMonitorSettings, rows: Iterable<IpReportRow>): Generator<string> {
  yield `# ${titleOf(report)}\n\n${noteOf(report)}\n\n${ruleOf(rules)}\n\n`
  yield markdownLine(headers) + markdownLine(headers.map(() => '---'))
  for (const row of rows) yield markdownLine(cells(row).map(markdownCell))
}

const STYLE = `
body { margin: 32px; font: 14px/1.6 system-ui, "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; color: #1f2328; }
h1 { font-size: 22px; }
p { max-width: 960px; color: #57606a; }
table { border-collapse: collapse; font-variant-numeric: tabular-nums; }
th, td { padding: 6px 10px; border: 1px solid #d0d7de; text-align: left; vertical-align: top; }
th { position: sticky; top: 0; background: #f6f8fa; white-space: nowrap; }
td:nth-child(3) { min-width: 160px; font-weight: bold; }
td:last-child { word-break: break-all; }
`

const html = (text: string) => escapeMarkup(text, /[&<>"']/g)
const tableRow = (name: 'th' | 'td', texts: readonly string[]) =>
  `<tr>${texts.map((text) => `<${name}>${text}</${name}>`).join('')}</tr>\n`

function* htmlChunks(report: IpReport, rules: IpMonitorSettings, rows: Iterable<IpReportRow>): Generator<string> {
  const title = titleOf(report)
  yield `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${title}</title>
<style>${STYLE}</style>
<h1>${title}</h1>
<p>${html(noteOf(report))}</p>
<p>${html(ruleOf(rules))}</p>
`
  if (report.baseline) yield '<p>本日包含首次或扩容基线，存量不会计作新增。</p>\n'
  yield `<table>\n${tableRow('th', headers)}`
  for (const row of rows) yield tableRow('td', cells(row).map(html))
  yield '</table>\n<small>来源：红果短剧版权中心 · 导出包含全部筛选结果，非仅当前页。</small>\n</html>\n'
}

/** The text of an exported report, piece by piece. */
export function renderIpChunks(
  report: IpReport,
  rules: IpMonitorSettings,
  format: IpExportFormat,
  rows: Iterable<IpReportRow>,
): Iterable<string> {
  if (format === 'csv') return csvChunks(rows)
  return format === 'md' ? markdownChunks(report, rules, rows) : htmlChunks(report, rules, rows)
}
