import { exec } from 'node:child_process'
import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { ROOT, readText, run } from './project.mjs'

const MODULES = join(ROOT, 'node_modules')

/** The packages of the lock file that are missing or there in another version. */
export function stalePackages() {
  const wanted = JSON.parse(readText(join(ROOT, 'package-lock.json'))).packages
  // npm writes this file last, so an install that broke off has none.
  const installed = JSON.parse(readText(join(MODULES, '.package-lock.json')) ?? '{}').packages ?? {}
  return Object.entries(wanted)
    .filter(
      ([path, { version, optional }]) =>
        path && !(optional && !installed[path]) && installed[path]?.version !== version,
    )
    .map(([path]) => path.replace('node_modules/', ''))
}

export function assertNodeIsRecent() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19))
    throw new Error(`需要 Node.js 20.19 或更新的版本，当前是 ${process.version}。`)
}

export async function ensurePackages() {
  assertNodeIsRecent()
  const stale = stalePackages()
  if (!stale.length) return
  if (lstatSync(MODULES, { throwIfNoEntry: false })?.isSymbolicLink()) {
    // An install would empty the folder under every other tree that shares it.
    console.warn(
      `node_modules 是链接，且与 package-lock.json 不一致（${stale.slice(0, 5).join('、')}）；删除链接即可单独安装。`,
    )
    return
  }
  console.log('正在安装依赖，首次安装需要几分钟……')
  // Errors only: a package that asks for a newer Node than it needs would alarm a new user.
  const installed = await run('npm', ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error'], {
    shell: process.platform === 'win32',
  })
  if (!installed) throw new Error('依赖安装失败：请确认网络可用，并已安装 C++ 编译器、make 和 Python 3。')
}

/** The registry that the user's npm is set to; empty when npm does not tell. */
export function npmRegistry() {
  return new Promise((resolve) =>
    exec('npm config get registry', (error, output) => resolve(error ? '' : output.trim())),
  )
}
