// `npm run ip-monitor:collect`: reads the listing site's works into a database that can be published.
import { ensureBrowser } from './browser.mjs'
import { ensureProgram } from './ensure-program.mjs'
import { runScript } from './project.mjs'
import { applySettingsFile } from './settings-file.mjs'

const { argv, env, platform } = process

await runScript(async () => {
  applySettingsFile()
  await ensureProgram()
  env.PLOTVANE_BROWSER = await ensureBrowser()
  if (platform === 'linux' && !env.DISPLAY && !env.WAYLAND_DISPLAY) {
    if (argv.includes('--login')) console.log('没有找到显示器（未设置 DISPLAY），登录窗口不会显示；按 Ctrl+C 退出。')
    env.PLOTVANE_HEADLESS = '1'
  }
  await import(new URL('../dist/host/ip-monitor-collect.js', import.meta.url))
})
