// What every scraper does with the browser that listens on the debugging port.
const { ab, evalJSON } = require('./lib/agent-browser')
const { sleep } = require('./lib/clock')

/** @param {unknown} value Becomes a string constant for a page expression. */
function safeStr(value) {
  return JSON.stringify(String(value))
}

/** @param {number} port @param {number} count */
function scrollLoad(port, count, interval = 1000) {
  for (let done = 0; done < count; done++) {
    ab(port, 'eval', 'window.scrollBy(0, window.innerHeight)')
    sleep(interval)
  }
}

/** @param {string[]} args @param {string} name Only the spaced form, `--name value`, is an option. */
function getArg(args, name) {
  const at = args.indexOf(name)
  return at < 0 ? undefined : args[at + 1]
}

module.exports = { ab, sleep, evalJSON, safeStr, scrollLoad, getArg }
