import { expect, test } from 'vitest'
import { Accounts } from './accounts'

test('two who make their accounts at the same time are each told once, and whoever has mistyped his name is told again', async () => {
  const state = { accounts: [{ id: 'user-1', name: '老师', salt: '', passwordHash: '' }] }
  const accounts = new Accounts({ state, save: async () => {} } as never, 60)
  const signIn = (name: string, setsPassword = false) =>
    accounts.verify(name, 'secret', { mayRegister: true, peerUser: undefined, setsPassword, asksBeforeNew: true }).then(
      () => name,
      ({ message }) => message,
    )
  for (const name of ['赵一', '钱二', '老帅']) expect(await signIn(name)).toContain('再按一次登录就新建')
  for (const name of ['赵一', '钱二']) expect(await signIn(name)).toBe(name)
  expect(await signIn('老师', true)).toBe('老师')
  expect(await signIn('老帅')).toContain('再按一次登录就新建')
})
