// The author's manuscripts: never read in the wrong encoding, never left half written.
const fs = require('node:fs')
const path = require('node:path')

const BOM = '\uFEFF'

/** @param {string} file @param {'read' | 'write'} action @param {unknown} error */
function reportFailure(file, action, error) {
  console.error(`${file}: unable to ${action} (${error instanceof Error ? error.message : error})`)
}

/**
 * Nothing, after saying so, for a file that is missing or no UTF-8.
 * @param {string} file
 */
function readManuscript(file) {
  try {
    const whole = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(fs.readFileSync(file))
    const bom = whole.startsWith(BOM) ? BOM : ''
    return { bom, text: whole.slice(bom.length) }
  } catch (error) {
    reportFailure(file, 'read', error)
    return undefined
  }
}

/**
 * Whether it was written. A link stays a link, and the file keeps its permissions.
 * @param {string} file
 * @param {string} text
 */
function replaceManuscript(file, text) {
  let temporary = ''
  try {
    const target = fs.realpathSync(file)
    fs.accessSync(target, fs.constants.W_OK)
    const { mode } = fs.statSync(target)
    temporary = path.join(path.dirname(target), `.normalize-${process.pid}.tmp`)
    fs.writeFileSync(temporary, text, { mode, flush: true })
    fs.chmodSync(temporary, mode)
    fs.renameSync(temporary, target)
    return true
  } catch (error) {
    if (temporary) fs.rmSync(temporary, { force: true })
    reportFailure(file, 'write', error)
    return false
  }
}

module.exports = { readManuscript, replaceManuscript }
