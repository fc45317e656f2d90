import { expect, it } from 'vitest'
import { canonicalConflictPayloadText } from './conflict-text'

it('two versions of a chapter also show in what they differ beside the text, and the only one left its plot', () => {
  const chapter = { title: '第1章：开篇', summary: '等船', status: 'draft', content: '<p>船来了。</p>' }
  const conflict = {
    localPayload: chapter,
    remotePayload: { ...chapter, title: '第1章：等船', status: 'final' },
    localDeleted: false,
    remoteDeleted: false,
  }
  const text = (side: 'local' | 'remote', fields = {}) => canonicalConflictPayloadText({ ...conflict, ...fields }, side)
  expect([text('local'), text('remote')]).toEqual([
    '标题：第1章：开篇\n状态：草稿中\n\n船来了。',
    '标题：第1章：等船\n状态：已定稿\n\n船来了。',
  ])
  expect(text('local', { remotePayload: null, remoteDeleted: true })).toBe('标题：第1章：开篇\n概要：等船\n\n船来了。')
})
