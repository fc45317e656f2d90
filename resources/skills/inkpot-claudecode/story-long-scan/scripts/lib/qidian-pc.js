// Qidian's PC pages, and the security check that may stand before them.
const { now, sleep } = require('./clock')

const MAX_CAPTCHA_RETRIES = 3
const MAX_CAPTCHA_WAIT_SEC = 120
const CAPTCHA_POLL_INTERVAL = 5000
const CAPTCHA_WORDS = [
  '验证',
  'captcha',
  'verify',
  '安全验证',
  '滑块',
  '拖动',
  '请完成验证',
  '混元',
  '人机验证',
  '异常请求',
  '访问验证',
  '操作频繁',
  '请求过于频繁',
  'waf',
  '请稍后再试',
]

/** @typedef {import('./page').Tab} Tab */
/** @typedef {import('./qidian-mobile').Book} Book */

/**
 * Why the page counts as blocked; nothing when it does not, or gives no answer.
 * @param {Tab} tab
 */
function isCaptchaPage(tab) {
  const verdict = tab.run((words) => {
    const text = (document.body?.innerText ?? '').slice(0, 3000).toLowerCase()
    const hasList = document.querySelector('.rank-body, .rank-list, .book-img-text') !== null
    return { reason: words.find((word) => text.includes(word)) ?? (hasList ? '' : '页面无榜单内容(可能被拦截)') }
  }, CAPTCHA_WORDS)
  return verdict?.reason || undefined
}

/** @param {Tab} tab @param {string} address */
function waitForAuthor(tab, address) {
  console.log('  ⚠ 自动重试未通过验证码，请在 Chrome CDP 窗口手动完成验证')
  console.log(`  ⏳ 等待手动验证（最长 ${MAX_CAPTCHA_WAIT_SEC} 秒）...`)
  const start = now()
  while (now() - start < MAX_CAPTCHA_WAIT_SEC * 1000) {
    sleep(CAPTCHA_POLL_INTERVAL)
    tab.open(address, 3000)
    if (!isCaptchaPage(tab)) {
      console.log('  ✓ 验证码已解除，继续采集')
      return true
    }
    process.stdout.write(`  等待中... (${Math.round((now() - start) / 1000)}s)\r`)
  }
  console.log('  ✗ 等待超时，验证码仍未解除')
  return false
}

/**
 * Whether the list can be read.
 * @param {Tab} tab
 * @param {string} address
 */
function openWithCaptchaHandling(tab, address) {
  for (let attempt = 1; attempt <= MAX_CAPTCHA_RETRIES; attempt++) {
    tab.open(address, 3000 + (attempt - 1) * 2000)
    const reason = isCaptchaPage(tab)
    if (!reason) return true
    console.log(`  ⚠ 检测到安全拦截 (${reason})，第 ${attempt}/${MAX_CAPTCHA_RETRIES} 次重试...`)
    sleep(attempt * 5000)
  }
  return waitForAuthor(tab, address)
}

/** @returns {Book[]} */
function bookListInPage() {
  /** @param {Element | null} [element] */
  const textOf = (element) => element?.textContent.trim() ?? ''
  /** @param {string} text */
  const oneLine = (text) => text.replace(/\s+/g, ' ').trim()
  /** @param {Element} link @param {number} index */
  function bookOf(link, index) {
    const href = link.getAttribute('href') ?? ''
    // The page writes its links without a scheme.
    const url =
      !href || href.startsWith('http')
        ? href
        : href.startsWith('//')
          ? `https:${href}`
          : new URL(href, location.href).href
    return { rank: index + 1, title: textOf(link), url, author: '', genre: '', status: '', descText: '' }
  }

  const items = [...document.querySelectorAll('.book-img-text :is(ul, ol) li')]
  if (!items.length) {
    return [...document.querySelectorAll('h2 a[href*="/book/"]')].map((link, index) => {
      let card = /** @type {HTMLElement} */ (link)
      for (let level = 0; level < 4; level++) card = card.parentElement ?? card
      return { ...bookOf(link, index), updateText: oneLine(card.innerText).slice(0, 300) }
    })
  }
  return items.flatMap((item, index) => {
    const link = item.querySelector('h2 a')
    if (!link || !textOf(link)) return []
    const genres = [...item.querySelectorAll('p.author a:not(.name)')].slice(0, 2)
    return {
      ...bookOf(link, index),
      author: textOf(item.querySelector('p.author a.name')),
      genre: genres.map(textOf).filter(Boolean).join('·'),
      status: textOf(item.querySelector('p.author span')),
      descText: textOf(item.querySelector('p.intro')),
      updateText: oneLine(textOf(item.querySelector('p.update'))),
    }
  })
}

/** @param {Tab} tab */
const extractBookList = (tab) => tab.run(bookListInPage) ?? []

/**
 * Whatever the open book page does not show stays empty.
 * @param {Tab} tab
 */
function extractDetail(tab) {
  return tab.run(() => {
    /** @param {string} selector */
    const texts = (selector) =>
      [...document.querySelectorAll(selector)].map((element) => element.textContent.trim()).filter(Boolean)
    const [intro = ''] = [...texts('#book-intro-detail, .book-intro'), ...texts('.intro')]
    const [update = ''] = texts('.book-latest-chapter, .latest-chapter, .update a')
    const tags = new Set(texts('.all-label a, .tag-wrap a, .tags a, .tag a, a.tag'))
    return { tags: [...tags], intro, update: update.replace(/\s+/g, ' ') }
  })
}

module.exports = { openWithCaptchaHandling, isCaptchaPage, extractBookList, extractDetail }
