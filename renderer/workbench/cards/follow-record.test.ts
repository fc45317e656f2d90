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
