// One run of the `agent-browser` command line per browser step, never through a shell.
const { spawnSync } = require('node:child_process')
const fs = require('node:fs')
const path = require('node:path')

const PROGRAM = 'agent-browser'
const COMMAND_LIMIT_MS = 20_000
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024

/**
 * npm installs a `.cmd` file on Windows, which only a shell can start: this finds what it would start.
 * @param {string} searchPath
 * @returns {[string, ...string[]]}
 */
function windowsCommand(searchPath) {
  for (const folder of searchPath.split(';').filter(Boolean)) {
    const stem = path.join(folder, PROGRAM)
    if (fs.existsSync(`${stem}.exe`)) return [`${stem}.exe`]
    if (!fs.existsSync(`${stem}.cmd`)) continue
    const target = /"%(?:~dp0|dp0%)([^"]+)"\s+%\*/.exec(fs.readFileSync(`${stem}.cmd`, 'utf8'))?.[1]
    if (!target) continue
    const file = path.join(folder, ...target.split('\\'))
    return /\.exe$/i.test(file) ? [file] : [process.execPath, file]
  }
  return [PROGRAM]
}

/**
 * What the command printed, however it ended. It never throws.
 * @param {number} port
 * @param {string[]} args
 */
function ab(port, ...args) {
  try {
    const [program, ...leading] = process.platform === 'win32' ? windowsCommand(process.env.PATH ?? '') : [PROGRAM]
    const { stdout } = spawnSync(program, [...leading, '--cdp', String(port), ...args], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: COMMAND_LIMIT_MS,
      maxBuffer: MAX_OUTPUT_BYTES,
      windowsHide: true,
    })
    return (stdout ?? '').trim()
  } catch {
    return ''
  }
}

/** @param {string} text @param {unknown} fallback @returns {unknown} */
function parseOr(text, fallback) {
  try {
    return JSON.parse(text)
  } catch {
    return fallback
  }
}

/** @param {string} output The page's JSON text comes bare or as a string literal. Null stands for no value. */
function readValue(output) {
  const value = parseOr(output, null)
  return typeof value === 'string' ? parseOr(value, value) : value
}

/** @param {number} port @param {string} expression */
function evalJSON(port, expression) {
  return readValue(ab(port, 'eval', expression))
}

/** @param {number} port @param {string} expression */
function evalJSONBase64(port, expression) {
  return readValue(ab(port, 'eval', '-b', Buffer.from(expression).toString('base64')))
}

module.exports = { ab, evalJSON, evalJSONBase64, readValue, windowsCommand }
