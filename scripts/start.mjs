// `npm start`: sets up what is missing, and then becomes the host, with a local cloud beside it.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { ensureBrowser, ensureChineseFont } from './browser.mjs'
import { canvasComponentSettings, lendMediaTools } from './canvas-component.mjs'
import { ensureProgram } from './ensure-program.mjs'
import { ensureFfmpeg } from './ffmpeg.mjs'
import { npmRegistry } from './packages.mjs'
import { ROOT, runScript } from './project.mjs'
import { applySettingsFile } from './settings-file.mjs'

const { env, platform } = process

/** Nobody can listen there. With any other address the author's session would be lost, or go to a stranger. */
const NO_CLOUD = 'http://127.0.0.1:0'

/** Answers its address. It ends when this process does, and not before: the last requests of a quit still need it. */
function startLocalCloud(userDataDir) {
  const dataDir = join(userDataDir, 'local-cloud')
  const cloud = spawn(process.execPath, [join(ROOT, 'dist/host/local-cloud.js'), '--data-dir', dataDir], {
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
    detached: platform !== 'win32',
  })
  return new Promise((resolve, reject) => {
    const lines = createInterface(cloud.stdout).on('line', console.log)
    lines.once('line', (line) => resolve(line.slice(line.lastIndexOf('http'))))
    lines.once('close', () => reject(new Error('本地云没有启动。')))
  })
}

await runScript(async () => {
  applySettingsFile()
  await ensureProgram()
  env.PLOTVANE_BROWSER = await ensureBrowser()
  await ensureChineseFont()
  await ensureFfmpeg()
  lendMediaTools()
  Object.assign(env, canvasComponentSettings(env))
  if (platform === 'linux' && !env.DISPLAY && !env.WAYLAND_DISPLAY) {
    console.log('没有找到显示器（未设置 DISPLAY），将以无界面方式运行；按 Ctrl+C 退出。')
    env.PLOTVANE_HEADLESS = '1'
  }
  const { runHost } = await import(new URL('../dist/host/run-host.js', import.meta.url))
  // Not earlier: the cloud of a studio that is still quitting would be taken for ours, and end with that studio.
  await runHost(async (userDataDir) => {
    if (!env.PLOTVANE_CLOUD_URL?.trim()) {
      env.PLOTVANE_CLOUD_URL = await startLocalCloud(userDataDir).catch(() => {
        console.error('本地云没有启动，原因见上。作品照常打开，登录和 AI 暂不可用。')
        return NO_CLOUD
      })
      env.PLOTVANE_CLOUD_IS_OWN = '1'
    }
    if (env.PLOTVANE_WEB_ORIGIN?.trim() === 'local') {
      const cloudUrl = env.PLOTVANE_CLOUD_URL.trim()
      env.PLOTVANE_WEB_ORIGIN = cloudUrl === NO_CLOUD ? '' : cloudUrl
    }
  })
  // The host asks for it when it fetches the coding agent. npm takes a moment to answer, so nothing waits for it.
  env.PLOTVANE_NPM_REGISTRY ||= await npmRegistry()
})
