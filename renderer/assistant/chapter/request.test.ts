import { buildInspirationContext } from '@renderer/ai/inspiration-pack'
import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { buildTurnRequest, readTurnMaterial } from './request'

it('a short novel is written by its own craft, whoever is asked', async () => {
  const { store } = await startStore(aPayload({ chapters: [aChapter()] }, { projects: [aProject({ novelLength: 'short' })] }))
  const material = await readTurnMaterial(store)
  const turn = { prompt: '续写', selection: null, history: [], enabledContextModules: [] }
  const contexts = [
    buildTurnRequest(store, material!, turn).context,
    buildInspirationContext(store, store.currentProject!, '反转'),
  ]
  const craft = [
    { id: 'story-short-write', enabled: true },
    { id: 'story-long-write', enabled: false },
  ]
  expect(contexts.map(({ projectSkills }) => projectSkills)).toEqual([craft, craft])
})
