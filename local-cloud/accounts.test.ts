import { expect, test } from 'vitest'
import { Accounts } from './accounts'

test('two who make their accounts at the same time are each told once', async () => {
  const state = { accounts: [{ id: 'user-1', name: '老师' }] }
  const accounts = new Accounts({ state } as never, 60)
  const signIn = (name: string, toldFirst: string) =>
    accounts.verify(name, 'secret', { mayRegister: true, peerUser: undefined, toldFirst }).then(
      () => name,
      ({ message }) => message,
    )
  for (const name of ['赵一', '钱二']) expect(await signIn(name, name)).toContain('再按一次登录就新建')
  for (const name of ['赵一', '钱二']) expect(await signIn(name, name)).toBe(name)
})
