import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it, onTestFinished, vi } from 'vitest'
import { writeFiles } from '../testing'
import { PACK } from './testing'

const CHAPTER = '书/正文/第12章 重逢.md'
const REFUSAL =
  '⛔ 写正文被拦截：第 12 章缺少细纲（书/大纲/细纲_第12章.md）。先按 story-long-write 单章流程补建细纲再写正文。（此操作无法通过 Bash/命令行绕过。）'

/** A project that holds a copy of the plugin alone, worked on from a folder below its root. */
async function openProject(files: Record<string, string> = {}) {
  const root = writeFiles(temporaryDirectory(), { '.opencode/config': '', '书/正文/第11章 夜渡.md': '', ...files })
  const copy = join(root, '.opencode/plugin.mjs')
  copyFileSync(join(PACK, 'story-setup/references/opencode/plugin.mjs'), copy)
  const cwd = vi.spyOn(process, 'cwd').mockReturnValue(join(root, '书'))
  onTestFinished(() => cwd.mockRestore())
  const exported = await import(copy)
  expect(Object.keys(exported)).toEqual(['StoryGuard'])
  const hooks = await exported.StoryGuard()
  const refusal = (tool: string, args: object): Promise<string | undefined> =>
    hooks['tool.execute.before']({ tool }, { args }).catch((error: Error) => error.message)
  return { root, hooks, refusal }
}

it('refuses a new chapter without its outline, by whichever way it would be made', async () => {
  const { root, refusal } = await openProject({ '书/大纲/细纲_第112章.md': '' })
  expect(await refusal('write', { filePath: CHAPTER })).toBe(REFUSAL)
  for (const command of [
    `echo x > "${CHAPTER}"`,
    'ls; echo x>>书/正文/第12章\\ 重逢.md 2>&1',
    `echo x | sudo tee -a log '${CHAPTER}'`,
    'cd 书 && (cd /) && touch 正文/第012章.md',
    'cp -f /tmp/第12章.md 书/正文',
    'install -m 644 -t 书/正文 第12章.md',
    `cat <<'END' > a.md\nit's\nEND\nmv a.md "${CHAPTER}"`,
    `bash -lc 'echo x > "${CHAPTER}"'`,
    'export BOOK="书"; cat > "$BOOK/正文/第12章 重逢.md" <<END\n走。\nEND',
    `cd 书; F=$(pwd)/正文/第12章.md\ntouch "\${F}"`,
  ]) {
    expect(await refusal('bash', { command }), command).toBe(REFUSAL)
  }
  for (const command of [
    `cat < "${CHAPTER}" # > 书/正文/第12章.md`,
    'echo "> 书/正文/第12章.md"',
    `cp "${CHAPTER}" 备份.md`,
    'cat > 笔记.md <<END\n> 书/正文/第12章.md\nEND',
    'touch "$UNKNOWN/正文/第12章.md"',
    'touch 书/正文/第十二章.md "书/正文/第11章 夜渡.md"',
  ]) {
    expect(await refusal('bash', { command }), command).toBeUndefined()
  }
  expect(await refusal('read', { filePath: CHAPTER })).toBeUndefined()

  writeFiles(root, { '书/大纲/细纲_第012章.md': '' })
  expect(await refusal('write', { filePath: CHAPTER })).toBeUndefined()
})

it('asks a short story for its section outline, and a book that is being imported for nothing', async () => {
  const { root, refusal } = await openProject({ '短/设定.md': '' })
  expect(await refusal('edit', { filePath: '短/正文.md' })).toContain(
    '⛔ 写正文被拦截：短/正文.md 缺少同目录 小节大纲.md。',
  )
  expect(await refusal('write', { filePath: '杂/正文.md' })).toBeUndefined()
  writeFiles(root, { '拆文库/短/a': '', '拆文库/书/a': '' })
  for (const filePath of ['短/正文.md', CHAPTER]) expect(await refusal('write', { filePath })).toBeUndefined()
})

it('notes what is wrong with a written chapter, and where the book stands before a compaction', async () => {
  const whole = '雨停的时候，渡口只剩下最后一条船。'.repeat(40)
  const { hooks } = await openProject({
    [CHAPTER]: `${whole}她刚要开口，`,
    '书/正文/第9章 启程.md': whole,
    '书/正文/第10章 夜渡.md/folder': '',
    '书/大纲/细纲_第12章.md': '',
  })
  async function resultOfWriting(filePath: string) {
    const result = { output: '已写入' }
    await hooks['tool.execute.after']({ tool: 'write', args: { filePath } }, result)
    return result.output
  }
  expect(await resultOfWriting(CHAPTER)).toMatch(/^已写入\n\n.*\n- 疑似截断.*她刚要开口，[^\n]*$/)
  expect(await resultOfWriting('书/正文/第11章 夜渡.md')).toMatch(/篇幅只有 0 字.*章名与「第10章 夜渡.md」重复/s)
  for (const file of ['书/正文/第9章 启程.md', '书/正文/第10章 夜渡.md', '书/大纲/细纲_第12章.md']) {
    expect(await resultOfWriting(file)).toBe('已写入')
  }

  const compaction = { context: ['旧的'] }
  await hooks['experimental.session.compacting']({}, compaction)
  expect(compaction.context).toEqual([
    '旧的',
    expect.stringMatching(/《书》.*第12章 重逢.*第 13 章缺少细纲.*第 9、10、11 章/),
  ])
})
