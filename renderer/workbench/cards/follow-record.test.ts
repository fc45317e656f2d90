import { expect, it } from 'vitest'
import { effectScope, ref, shallowRef } from 'vue'
import { followRecord } from './follow-record'

it('an open form takes in the entry that a teammate adds to a list in which it has changed another', () => {
  const look = (id: string, text: string) => ({ id, text })
  const record = shallowRef({ id: 'lin', looks: [look('winter', '旧')] })
  const form = ref({ looks: [look('winter', '旧')] })
  const scope = effectScope()
  scope.run(() =>
    followRecord(
      form,
      () => record.value,
      ({ looks }) => ({ looks: looks.map((entry) => ({ ...entry })) }),
    ),
  )
  form.value.looks[0]!.text = '我写的'
  record.value = { id: 'lin', looks: [look('winter', '旧'), look('torn', '队友写的')] }
  scope.stop()
  expect(form.value.looks).toEqual([look('winter', '我写的'), look('torn', '队友写的')])
})

it('a form that stays open after it was saved asks once about what somebody else has written, and again when that changes', async () => {
  const record = shallowRef({ id: 'p1', prompt: '旧' })
  const form = ref({ prompt: '旧' })
  const scope = effectScope()
  const { mayReplace } = scope.run(() =>
    followRecord(
      form,
      () => record.value,
      ({ prompt }) => ({ prompt }),
    ),
  )!
  let meanwhile: (() => void) | undefined
  async function timesAsked(): Promise<number> {
    let times = 0
    await mayReplace(async () => {
      times += 1
      meanwhile?.()
      meanwhile = undefined
      return true
    })
    return times
  }
  const asked: number[] = []
  form.value.prompt = '我写的'
  asked.push(await timesAsked())
  record.value = { id: 'p1', prompt: '别处写的' }
  asked.push(await timesAsked())
  meanwhile = () => (record.value = { id: 'p1', prompt: '别处又写的' })
  asked.push(await timesAsked())
  record.value = { id: 'p1', prompt: '我写的' }
  form.value.prompt = '我又写的'
  asked.push(await timesAsked())
  scope.stop()
  expect(asked).toEqual([0, 1, 2, 0])
})
