// Where the keyboard's focus goes when what held it is gone, and what a reader calls the kit's controls.
import { aCharacter, aPayload } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { button } from './harness/home'
import { card, choosePanel, openPanel } from './harness/workbench'

const focused = (page: Page) =>
  expect.poll(() =>
    page.evaluate(() => {
      const { ariaLabel, textContent } = document.activeElement ?? {}
      return document.activeElement === document.body ? 'nowhere' : (ariaLabel ?? textContent)
    }),
  )

test('an author who only uses the keyboard never loses the place', async () => {
  const inspirationEntries = ['停摆的怀表', '第二封信', '灯塔'].map((title, at) => ({ id: `i${at}`, title }))
  const characters = ['林晚', '周砚'].map((name) => aCharacter({ id: name, name }))
  const { page, ...studio } = await openStudio({ workspace: aPayload({ inspirationEntries, characters }) })
  await button(page, '番茄风向标').press('Enter')
  await focused(page).toBe('番茄风向标')
  await button(page, '返回项目中心').press('Enter')
  await focused(page).toBe('我的作品')
})
