// The browser's tab. A function that runs in the page travels as its source text: it can use its arguments and the
// page's globals, and nothing of the file that it stands in.
const { ab, evalJSON, safeStr, scrollLoad, sleep } = require('../cdp-utils')
const { evalJSONBase64 } = require('./agent-browser')

/** @typedef {ReturnType<typeof attachTab>} Tab */
/** @typedef {{ href: string, text: string }} Link */

/** @param {unknown} value @returns {string} */
function literal(value) {
  if (typeof value === 'function') return `(${value})`
  if (Array.isArray(value)) return `[${value.map(literal).join(',')}]`
  return typeof value === 'string' ? safeStr(value) : JSON.stringify(value)
}

/**
 * The expression that calls `work` in the page and answers its result as JSON text.
 * @template {unknown[]} A
 * @param {(...args: A) => unknown} work
 * @param {A} args
 */
function pageExpression(work, ...args) {
  return `Promise.resolve(${literal(work)}(${args.map(literal).join(',')})).then((value) => JSON.stringify(value))`
}

/** @param {number} port @param {'plain' | 'base64'} form How expressions are handed to the command line. */
function attachTab(port, form) {
  const evaluate = form === 'plain' ? evalJSON : evalJSONBase64
  return {
    port,
    /** @param {string} expression */
    evaluate: (expression) => evaluate(port, expression),
    /**
     * Null when the browser or the page gave no value.
     * @template {unknown[]} A
     * @template R
     * @param {(...args: A) => R} work
     * @param {A} args
     */
    run(work, ...args) {
      return /** @type {Awaited<R> | null} */ (evaluate(port, pageExpression(work, ...args)))
    },
    /** @param {string} address @param {number} waitMs */
    open(address, waitMs) {
      ab(port, 'open', address)
      sleep(waitMs)
    },
    /**
     * Scrolls, and gives what loads late another second.
     * @param {number} screens
     */
    scrollAndSettle(screens) {
      scrollLoad(port, screens)
      sleep(1000)
    },
  }
}

/**
 * Nothing, after saying so, when the browser does not answer.
 * @param {Tab} tab
 */
function probePage(tab) {
  const probe = tab.run(() => ({ host: location.host, hasState: Boolean(Reflect.get(window, '__INITIAL_STATE__')) }))
  if (probe) return probe
  console.error(`  ✗ CDP 无响应。请确认已用 browser-cdp 启动 Chrome（端口 ${tab.port}），且 agent-browser 可用。`)
  return undefined
}

/**
 * The probe, when the tab shows the site.
 * @param {Tab} tab
 * @param {import('./sites').Site} site
 */
function probeSite(tab, { name, hostKeyword }, suspicion = '可能被重定向') {
  const probe = probePage(tab)
  if (!probe?.host || probe.host.includes(hostKeyword)) return probe
  console.error(`  ✗ 当前页面非${name}（host=${probe.host}），${suspicion}，已跳过。`)
  return undefined
}

/** @param {Tab} tab @param {string[]} texts Clicks the first element that reads one of these. */
function clickTab(tab, texts) {
  const clicked = tab.run((wanted) => {
    const elements = /** @type {NodeListOf<HTMLElement>} */ (document.querySelectorAll('div, span, a, button, li'))
    const found = [...elements].find((element) => wanted.includes(element.textContent.trim()))
    found?.click()
    return found !== undefined
  }, texts)
  return clicked === true
}

/** @param {Tab} tab */
function readPageText(tab) {
  return tab.run(() => ({ text: document.body.innerText }))?.text ?? ''
}

/**
 * Targets as the page writes them, texts on one line.
 * @param {Tab} tab
 * @returns {Link[]}
 */
function readLinks(tab) {
  const links = tab.run(() =>
    [...document.querySelectorAll('a')].map((link) => ({
      href: link.getAttribute('href') || '',
      text: (link.innerText || link.textContent).replace(/\s+/g, ' ').trim(),
    })),
  )
  return links ?? []
}

module.exports = { attachTab, pageExpression, probePage, probeSite, clickTab, readPageText, readLinks }
