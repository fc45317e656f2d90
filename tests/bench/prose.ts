// The prose tools of the story skill pack, run as the assistant runs them, on a text and on ten times that text.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PACK } from '@main/skills/story-pack/testing'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'

const ROUNDS = 3
const SCRIPTS = ['check-ai-patterns', 'check-degeneration', 'normalize-punctuation']
const TEXTS = {
  paragraphs: '雨停的时候，渡口只剩下最后一条船。\n“你不是走了吗……”\n他不是害怕，而是愤怒——很轻。\n\n',
  'one line': '不是不是——不是，是“——',
}

export async function measureProse(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'plotvane-prose-'))
  const file = join(folder, 'text.md')
  const figures: Figure[] = []
  for (const script of SCRIPTS) {
    for (const [shape, unit] of Object.entries(TEXTS)) {
      const run = (length: number) => () => {
        writeFileSync(file, ''.padEnd(length, unit))
        const args = [join(PACK, `story-deslop/scripts/${script}.js`), file]
        return timed(() => spawnSync(process.execPath, args, { stdio: ['ignore', 'ignore', 'inherit'] }))
      }
      const times = await sideBySide(ROUNDS, { measured: run(2_000_000), reference: run(200_000) })
      figures.push({ name: `${script}, 2,000,000 characters, ${shape}`, ...times, against: 'for 200,000', atMost: 15 })
    }
  }
  rmSync(folder, { recursive: true })
  return figures
}
