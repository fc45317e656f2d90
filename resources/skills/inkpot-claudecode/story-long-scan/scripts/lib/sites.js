// The sites' addresses are settings: `sites.json` at the root of the pack.
const fs = require('node:fs')
const path = require('node:path')

const SITES_FILE = path.join(__dirname, '../../../sites.json')
const LOOPBACK = /^(127\.0\.0\.1|\[::1\]|(.+\.)?localhost)$/

/** @typedef {{ name: string, origin: string, hostKeyword: string }} Site */

/** @param {string} id @param {string} key */
function setting(id, key) {
  // Editors on Windows put a byte order mark in front.
  const sites = JSON.parse(fs.readFileSync(SITES_FILE, 'utf8').replace(/^\uFEFF/, ''))
  return String(sites[id]?.[key] ?? '').trim()
}

/**
 * Pages are read with the author's login, so only this machine is reached without https.
 * @param {string} id
 */
function siteOrigin(id, key = 'origin') {
  const written = setting(id, key)
  if (!written) throw new Error('请先在 sites.json 中填写站点地址')
  const url = URL.canParse(written) ? new URL(written) : undefined
  if (url?.protocol === 'https:' || (url?.protocol === 'http:' && LOOPBACK.test(url.hostname))) return url.origin
  throw new Error(`sites.json 中的站点地址须以 https:// 开头：${written}`)
}

/** @param {string} id @param {string} name @returns {Site} */
function readSite(id, name) {
  const origin = siteOrigin(id)
  const hostKeyword = setting(id, 'hostKeyword') || new URL(origin).hostname.replace(/^www\./, '')
  return { name, origin, hostKeyword }
}

module.exports = { siteOrigin, readSite }
