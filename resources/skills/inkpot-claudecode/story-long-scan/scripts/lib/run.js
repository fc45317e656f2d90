// The frame of a scraper's run: its options, and which failures end it.
const { getArg, sleep } = require('../cdp-utils')

const DEFAULT_PORT = 9222

/** @param {unknown} error */
const messageOf = (error) => (error instanceof Error ? error.message : String(error))

/** @param {string[]} args */
function readOptions(args) {
  /** @param {string} name @param {string} fallback */
  const text = (name, fallback) => getArg(args, name) ?? fallback
  /**
   * NaN for a value that is no number.
   * @param {string} name
   * @param {number} fallback
   */
  const integer = (name, fallback) => Number.parseInt(text(name, String(fallback)), 10)
  return { text, integer, port: integer('--port', DEFAULT_PORT), outdir: text('--outdir', '.') }
}

/** @param {string} value @param {string[]} all */
const selectedIds = (value, all) => (value === 'all' ? all : [value])

/**
 * A limit that is no number is none.
 * @template T
 * @param {T[]} items
 * @param {number} limit
 */
const firstOf = (items, limit) => (Number.isNaN(limit) ? items : items.slice(0, Math.max(0, limit)))

/**
 * One list or one book may fail without ending the run.
 * @template T
 * @param {string} what Stands before the failure's message.
 * @param {() => T} work
 */
function attempt(what, work) {
  try {
    return work()
  } catch (error) {
    console.error(`${what}: ${messageOf(error)}`)
    return undefined
  }
}

/**
 * Asks for a few ids at a time, since one evaluation has twenty seconds.
 * @template T
 * @param {string[]} ids
 * @param {{ size: number, pauseMs: number }} pace
 * @param {(chunk: string[]) => Record<string, T> | null} fetchChunk
 */
function fetchInChunks(ids, { size, pauseMs }, fetchChunk) {
  /** @type {Map<string, T>} */
  const details = new Map()
  for (let from = 0; from < ids.length; from += size) {
    const answers = fetchChunk(ids.slice(from, from + size)) ?? {}
    for (const [id, detail] of Object.entries(answers)) details.set(id, detail)
    sleep(pauseMs)
  }
  return details
}

/** @param {string} siteName @param {(args: string[]) => unknown} main */
async function runScraper(siteName, main) {
  try {
    await main(process.argv.slice(2))
  } catch (error) {
    console.error(`${siteName}采集失败: ${messageOf(error)}`)
    process.exitCode = 1
  }
}

module.exports = { messageOf, readOptions, selectedIds, firstOf, attempt, fetchInChunks, runScraper }
