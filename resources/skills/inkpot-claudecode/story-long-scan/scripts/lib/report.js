// The skeleton of a report. Each piece is a list of lines, which is empty when there is nothing to say.
const fs = require('node:fs')
const path = require('node:path')

const RULE = ['---', '']
const END_OF_BOOK = ['', ...RULE]

const utcDate = () => new Date().toISOString().slice(0, 10).replaceAll('-', '')
const fetchedAt = () => `抓取时间：${new Date().toISOString()}`

/** @param {string} title @param {string[]} fields */
const header = (title, fields) => [`# ${title}`, '', ...fields.map((field) => `- ${field}`), '', ...RULE]

/** @param {string} name @param {number} count */
const groupHeading = (name, count) => [`## ${name} — ${count} 本`, '']

/** @param {unknown[]} parts */
function metaLine(parts) {
  const text = parts.filter(Boolean).join(' · ')
  return text ? [`*${text}*`] : []
}

/** @param {string} label @param {string} [value] */
const labelled = (label, value) => (value ? [`**${label}：** ${value}`] : [])

/** @param {string} [url] */
const bookLink = (url) => (url ? [`[作品页](${url})`] : [])

/** @param {string} [text] */
const synopsis = (text) => (text ? ['', '**简介**', '', text] : [])

/** @param {string | undefined} text @param {number} maxLength */
function quotation(text, maxLength) {
  return text ? ['', `> ${text.slice(0, maxLength)}${text.length > maxLength ? '...' : ''}`] : []
}

/**
 * From 10000 on in 万, with one decimal; a tie goes up.
 * @param {number} count
 */
function inWan(count) {
  return count >= 10_000 ? `${(Math.round(count / 1000) / 10).toFixed(1)}万` : String(count)
}

/**
 * A run that is killed leaves whole reports only.
 * @param {string} outdir
 * @param {string} name Without date and extension. It may hold what the caller typed.
 * @param {string[]} lines
 */
function writeReport(outdir, name, lines, date = utcDate()) {
  const file = path.join(outdir, `${name.replace(/[\\/:*?"<>|\p{Cc}]/gu, '_')}_${date}.md`)
  const temporary = path.join(outdir, `.report-${process.pid}.tmp`)
  fs.mkdirSync(path.dirname(file), { recursive: true })
  try {
    fs.writeFileSync(temporary, lines.join('\n'), { flush: true })
    fs.renameSync(temporary, file)
  } finally {
    fs.rmSync(temporary, { force: true })
  }
  return file
}

/** @param {Parameters<typeof writeReport>} args */
function saveReport(...args) {
  console.log(`  ✓ 已保存: ${writeReport(...args)}`)
}

module.exports = {
  RULE,
  END_OF_BOOK,
  utcDate,
  fetchedAt,
  header,
  groupHeading,
  metaLine,
  labelled,
  bookLink,
  synopsis,
  quotation,
  inWan,
  writeReport,
  saveReport,
}
