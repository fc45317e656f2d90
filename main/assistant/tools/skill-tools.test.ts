import { existsSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { loadSkillDefinitionFromDirectory } from '@main/skills/loader'
import { runScript } from '@main/skills/run-script'
import { skillText, writeFiles } from '@main/skills/testing'
import { temporaryDirectory } from '@main/support/testing'
import type { SkillScope } from '@shared/skills/types'
import type { UnknownRecord } from '@shared/values'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSkillTools, mayRunScripts } from './skill-tools'

const LIMIT_MS = 60_000

/** The package lies behind a link, as it does in a moved installation. */
async function setUp(scope: SkillScope = 'builtin') {
  const folder = writeFiles(temporaryDirectory(), {
    'real/SKILL.md': skillText('正文', 'compatibility: native'),
    'real/references/Long.md': '潮'.repeat(15),
    'real/references/run.js': '',
    'real/.hidden/long.md': '',
    'real/scripts/loud.js': 'process.stdout.write("x".repeat(100000)); process.exitCode = 3',
    'real/scripts/stubborn.js': `
      process.on('SIGTERM', () => {})
      setInterval(() => {}, 1000)
      process.stdout.write(JSON.stringify(process.env), () => require('fs').writeFileSync(process.argv[2], ''))`,
  })
  const rootDir = join(folder, 'link')
  symlinkSync(join(folder, 'real'), rootDir)
  const skill = await loadSkillDefinitionFromDirectory({ rootDir, id: 'tide', scope })
  const tools = createSkillTools({
    resolveSkill: (id) => (id === 'tide' ? skill : undefined),
    allowScriptExecution: mayRunScripts,
    approveScript: async () => true,
    maxReferenceChars: 10,
    scriptTimeoutMs: LIMIT_MS,
  })
  const call = (name: string, args: UnknownRecord) =>
    tools
      .find(({ definition }) => definition.name === name)!
      .handler({ skill_id: 'tide', ...args }, { projectId: 'p1' })
  return { rootDir, call }
}

test.each<[string, UnknownRecord, RegExp, boolean]>([
  ['skill_load', { skill_id: 'none' }, /^skill 未找到：none$/, true],
  ['skill_read_reference', { file: 'references/Long.md' }, /^潮{10}\n\n\[已截断 5 字/, false],
  ['skill_read_reference', { file: '../secret.md' }, /越界/, true],
  ['skill_glob', { pattern: ' LONG' }, /^references\/Long\.md$/, false],
  ['skill_run_script', { script: 'references/run.js' }, /只能执行 skill\/scripts\//, true],
  [
    'skill_run_script',
    { script: 'scripts/loud.js' },
    /^exitCode: 3\ntruncated: true.*\nx{65536}\n--- STDERR ---\n\(空\)$/s,
    true,
  ],
])('%s answers %j', async (name, args, content, fails) => {
  const result = await (await setUp()).call(name, args)
  expect([result.content, result.isError ?? false]).toEqual([expect.stringMatching(content), fails])
})

test.each<SkillScope>(['project', 'cloud'])('a %s skill runs no script', async (scope) => {
  const { call } = await setUp(scope)
  expect(await call('skill_run_script', { script: 'scripts/stubborn.js' })).toEqual({
    content: '当前安全策略禁止运行 skill "tide" 的脚本',
    isError: true,
  })
})

test('a script sees no secret, and is killed when it outstays its limit', async () => {
  const { rootDir, call } = await setUp()
  vi.stubEnv('PLOTVANE_MODEL_KEY', 'sk-secret')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers().unstubAllEnvs())
  const running = call('skill_run_script', { script: 'scripts/stubborn.js', args: ['ready'] })
  while (!existsSync(join(rootDir, 'ready'))) await setImmediate()
  vi.advanceTimersByTime(LIMIT_MS + 1000)
  const { content, isError } = await running
  expect(content).toMatch(/^exitCode: \(null\)\nsignal: SIGKILL\ntimedOut: true（超过 60000ms 被强杀）.*"PATH"/s)
  expect([content.includes('sk-secret'), isError]).toEqual([false, true])
})

test('a stopped task stops its script', async () => {
  const { rootDir } = await setUp()
  const run = await runScript(join(rootDir, 'scripts/stubborn.js'), {
    cwd: rootDir,
    args: ['ready'],
    signal: AbortSignal.abort(),
  })
  expect(run).toMatchObject({ exitCode: null, timedOut: false, error: '已被取消' })
})
