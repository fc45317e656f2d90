import type { AdaptationRun } from '@shared/adaptation/run-types'
import { NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test } from 'vitest'
import { createApp, h } from 'vue'
import type { AdaptationDriver } from '../driver/types'
import { aRun } from '../testing'
import CharacterCard from './CharacterCard.vue'

function textOf(run: AdaptationRun): string {
  const [character] = run.characters
  const page = document.createElement('div')
  const driver = {} as AdaptationDriver
  const app = createApp(() => h(NMessageProvider, () => h(CharacterCard, { driver, run, character: character! })))
  app.mount(page)
  onTestFinished(() => app.unmount())
  return page.textContent
}

test('whoever was to be merged into somebody who is left out shows the one who takes over instead', () => {
  const merged = { id: 'id-甲', name: '甲', userDecision: 'merge', mergeTargetId: 'id-乙', mergeCandidates: ['丙'] }
  const people = (userDecision: string) => [
    merged,
    { id: 'id-乙', name: '乙', userDecision },
    { id: 'id-丙', name: '丙' },
  ]
  expect(textOf(aRun({ characters: people('keep') }))).toContain('待并入 乙')
  const text = textOf(aRun({ characters: people('omit') }))
  expect(text).toContain('待并入 丙')
  expect(text).not.toMatch(/乙/)
})
