import { accessSync, constants, existsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import { run } from './project.mjs'

const { env, platform } = process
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

async function installOnDebian() {
  if (process.getuid?.() !== 0 || !existsSync('/etc/debian_version')) return
  console.log('没有找到浏览器，正在安装 chromium 和中文字体……')
  const options = { env: { ...env, DEBIAN_FRONTEND: 'noninteractive' } }
  await run('apt-get', ['update', '-qq'], options)
  const packages = ['chromium', 'fonts-noto-cjk']
  await run(
    'apt-get',
    ['install', '-y', '-qq', '--no-install-recommends', '-o', 'DPkg::Lock::Timeout=600', ...packages],
    options,
  )
}

/**
 * The path of the browser that shows the studio's windows.
 * @returns {Promise<string>}
 */
export async function ensureBrowser() {
  const named = env.PLOTVANE_BROWSER?.trim()
  if (named) {
    const path = isProgram(named) ? named : findOnPath(named)
    if (!path) throw new Error(`PLOTVANE_BROWSER 指定的浏览器不存在：${named}`)
    return path
  }
  if (!findBrowser()) await installOnDebian()
  const found = findBrowser()
  if (!found)
    throw new Error('请先安装 Chromium、Chrome 或 Edge（137 或更新的版本），或用 PLOTVANE_BROWSER 指定它的路径。')
  return found
}
