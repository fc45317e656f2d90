// `npm run wander [-- --kind novel|short-drama|board|filming|review|team|world --minutes N --seed S]`: random authors write books,
// and all that they meant must hold. Each fault is shrunk to its fewest steps and printed with the line that plays it again.
import { randomInt } from 'node:crypto'
import { parseArgs } from 'node:util'
import vue from '@vitejs/plugin-vue'
import { startVitest } from 'vitest/node'
import { alias } from '../../aliases.config'

const text = { type: 'string' } as const
const { values } = parseArgs({ options: { kind: text, minutes: text, seed: text, steps: text } })
const { kind = 'novel', minutes = '3', seed = String(randomInt(1e6)), steps = '' } = values
if (!['novel', 'short-drama', 'board', 'filming', 'review', 'team', 'world'].includes(kind))
  throw new Error('--kind is novel, short-drama, board, filming, review, team or world')

// The pages' store and editor need a window, which the test runner has.
await startVitest(
  'test',
  [],
  {
    config: false,
    include: ['tests/wander/wander.ts'],
    environment: 'jsdom',
    setupFiles: ['shared/testing/freeze-records.ts', 'renderer/testing/dom-setup.ts'],
    env: { WANDER: JSON.stringify({ kind, minutes: Number(minutes), seed: Number(seed), steps }) },
    testTimeout: 0,
    watch: false,
    disableConsoleIntercept: true,
  },
  { plugins: [vue()], resolve: { alias } },
)
