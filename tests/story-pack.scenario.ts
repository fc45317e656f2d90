import { join } from 'node:path'
import { writeFiles } from '@main/skills/testing'
import { temporaryDirectory } from '@main/support/testing'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { openChapter } from './harness/chapter-studio'
import { button, field, shown } from './harness/home'

test('the assistant checks a file with the pack, may not set up a browser, and a draft knows nothing of it', async () => {
  const folder = writeFiles(temporaryDirectory(), { '夜渡.txt': '他不是害怕，而是愤怒。\n她笑了——很轻。\n门开了，' })
  const chapters = [aChapter({ summary: '排行老三的他在菜市场等人。' })]
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  const { page, cloud } = studio
  const run = (skill_id: string, script: string, argument = join(folder, '夜渡.txt')) => ({
    name: 'skill_run_script',
    arguments: { skill_id, script: `scripts/${script}.js`, args: [argument] },
  })
  cloud.queueReply(
    'chapter-assistant',
    { toolCalls: [{ name: 'skill_load', arguments: { skill_id: 'story-deslop' } }] },
    {
      toolCalls: [
        run('story-deslop', 'check-ai-patterns'),
        run('story-deslop', 'check-degeneration'),
        run('browser-cdp', 'setup-cdp-chrome', '--detect-only'),
      ],
    },
    '查出三处。',
  )
  const listed = await studio.call('scanProjectSkills', 'p1')
  const ofPack = listed.success ? listed.skills.filter(({ path }) => path.includes('inkpot-claudecode')) : []
  expect(ofPack.map(({ id, enabled, compatibility }) => `${id} ${enabled} ${compatibility}`).sort()).toEqual([
    'browser-cdp false external-only',
    'story-deslop true native',
    'story-long-scan true native',
    'story-setup false external-only',
    'story-short-scan true native',
  ])

  await openChapter(studio, 'c1')
  await button(page, '发送').waitFor()
  await field(page, '给创作助理的消息').fill('查一查导出的这一章')
  await page.keyboard.press('Enter')
  for (const script of ['check-ai-patterns', 'check-degeneration']) {
    const question = page.getByRole('dialog').filter({ hasText: `scripts/${script}.js` })
    await question.getByRole('button', { name: '允许运行' }).click()
  }
  await shown(page, '查出三处。')

  const [first, , last] = cloud.requestsTo(({ taskType }) => taskType === 'chapter-assistant')
  expect(first?.prompt).toContain('- story-deslop：')
  for (const text of [
    '作者给出了 TXT 文件',
    'exitCode: 1',
    '1:2: blocking not-is-comparison',
    '2:4: blocking em-dash',
    '3:4: blocking truncated',
    '当前安全策略禁止运行 skill "browser-cdp" 的脚本',
  ]) {
    expect(last?.prompt).toContain(text)
  }

  // Nobody needs an answer once the conversation has been stopped.
  cloud.queueReply('chapter-assistant', { toolCalls: [run('story-deslop', 'check-ai-patterns')] })
  await field(page, '给创作助理的消息').fill('再查一次')
  await page.keyboard.press('Enter')
  const question = page.getByRole('dialog', { name: '允许 AI 运行这个脚本吗？' })
  await question.waitFor()
  await page.keyboard.press('Escape')
  const sign = page.locator('.waiting-sign')
  await sign.waitFor()
  await button(page, '停止生成').click()
  await sign.waitFor({ state: 'detached' })

  await button(page, '生成初稿').click()
  await button(page, '开始生成').click()
  const draft = await cloud.waitForRequest(({ taskType }) => taskType === 'chapter-first-draft')
  expect(draft.prompt).toContain('story-long-write')
  expect(draft.prompt).not.toMatch(/story-deslop|-scan|browser-cdp|story-setup|扫榜/)
})
