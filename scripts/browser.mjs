import { spawnSync } from 'node:child_process'
import { accessSync, constants, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import { installOnDebian } from './system-packages.mjs'

const { env, platform } = process
const CHINESE_FONT = 'fonts-noto-cjk'
const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'chrome',
  'msedge',
]

function usualPlaces() {
  if (platform === 'win32') {
    const roots = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter(Boolean)
    const programs = [
      'Google/Chrome/Application/chrome.exe',
      'Chromium/Application/chrome.exe',
      'Microsoft/Edge/Application/msedge.exe',
    ]
    return programs.flatMap((program) => roots.map((root) => join(root, program)))
  }
  if (platform === 'darwin') {
    const roots = ['/Applications', join(homedir(), 'Applications')]
    const names = ['Google Chrome', 'Chromium', 'Microsoft Edge']
    return names.flatMap((name) => roots.map((root) => join(root, `${name}.app`, 'Contents', 'MacOS', name)))
  }
  return ['/usr/bin/chromium', '/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge', '/snap/bin/chromium']
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

export function findOnPath(name) {
  const file = platform === 'win32' ? `${name}.exe` : name
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean)
  return folders.map((folder) => join(folder, file)).find(isProgram)
}

function findBrowser() {
  return NAMES.map(findOnPath).find(Boolean) ?? usualPlaces().find(isProgram)
}

/** Without the font tool nothing can be said, and nothing is done. */
function lacksChineseFont() {
  if (platform !== 'linux') return false
  const { status, stdout } = spawnSync('fc-list', [':lang=zh-cn', 'family'], { encoding: 'utf8' })
  return status === 0 && !stdout.trim()
}

function findNamedBrowser(name) {
  const path = isProgram(name) ? name : findOnPath(name)
  if (!path) throw new Error(`PLOTVANE_BROWSER 指定的浏览器不存在：${name}`)
  return path
}

/**
 * The path of the browser that shows the studio's windows.
 * @returns {Promise<string>}
 */
export async function ensureBrowser() {
  const named = env.PLOTVANE_BROWSER?.trim()
  if (named) return findNamedBrowser(named)
  if (!findBrowser()) await installOnDebian(['chromium', CHINESE_FONT])
  const found = findBrowser()
  if (!found)
    throw new Error('请先安装 Chromium、Chrome 或 Edge（137 或更新的版本），或用 PLOTVANE_BROWSER 指定它的路径。')
  return found
}

/** A browser that was there already may have come without one, and would draw the whole interface as boxes. */
export async function ensureChineseFont() {
  if (!lacksChineseFont()) return
  await installOnDebian([CHINESE_FONT])
  if (lacksChineseFont()) console.warn(`没有找到中文字体，界面文字会显示为方框：请安装 ${CHINESE_FONT}。`)
}
