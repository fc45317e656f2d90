import { buildPromptInput } from '@main/skills/prompt-input'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import { expect, test } from 'vitest'
import { getTaskHandler } from '../registry'

const insertion = (payload: object) => ({ commandType: 'insert-into-chapter', payload })

test.each<[AiTaskKind, object, boolean]>([
  ['assistant-intent', { intent: 'proposal', reason: '明确要求改写' }, true],
  ['assistant-action-proposal', insertion({ content: '新', mode: 'cursor' }), true],
  ['assistant-action-proposal', insertion({ content: '新', mode: 'everywhere' }), false],
  ['assistant-action-proposal', { commandType: 'delete-chapter' }, false],
  ['chapter-session-note', { sessionNote: { nextChapterAdvice: '接住灯' } }, true],
  ['chapter-session-note', { sessionNote: { effectiveReferences: '无' } }, false],
])('%s judges %j as %s', (task, reply, isValid) => {
  const handler = getTaskHandler(task)
  const input = buildPromptInput({ task, context: {} }, [], undefined, handler)
  expect(handler.validate(handler.normalize(JSON.stringify(reply), input))).toBe(isValid)
})
