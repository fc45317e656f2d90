// A text from outside may name a picture anywhere. A page that fetched it would tell a stranger who reads, and what.
import { workbenchPanels } from '@renderer/store/places'
import { FULL_LIBRARY } from '@shared/testing/full-library'
import type { WorkspacePayload } from '@shared/workspace/types'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { button, shown } from './harness/home'

const STRANGER = 'https://stranger.invalid'
const PLACES = [
  ...workbenchPanels.map((panel) => `/projects/p1/workbench/${panel}`),
  '/projects/p1/chapters/c1',
  '/projects/p1/cover',
  '/fusion/studio?projectId=p1',
  '/deconstruction',
  '/cover',
  '/projects',
]

/** Every text and every list of pictures leads to the stranger. */
function aLibraryOfLinks(): Partial<WorkspacePayload> {
  const records = JSON.stringify({ ...FULL_LIBRARY, appSettings: undefined })
    .replace(/assets\/projects\/p1\/[\w/-]+\/(?=[\w-]+\.\w+)/g, `${STRANGER}/`)
    .replaceAll("的'值", `![图](${STRANGER}/text.png) <img src='${STRANGER}/tag.png'>`)
    .replaceAll('正文😀</p>', `正文</p><img src='${STRANGER}/body.png'>`)
  const library: WorkspacePayload = JSON.parse(records)
  const media = [
    { kind: 'image' as const, url: `${STRANGER}/run.png` },
    { kind: 'video' as const, url: 'data:video/mp4;base64,', posterUrl: `${STRANGER}/poster.png` },
  ]
  for (const run of library.workspaces.p1!.aiRuns) run.output = { media }
  return library
}

test('no page fetches a picture that a text from outside names', async () => {
  const studio = await openStudio({ workspace: aLibraryOfLinks() })
  const { page } = studio
  const asked = new Set<string>()
  await page.route(`${STRANGER}/**`, (route) => {
    asked.add(`${new URL(page.url()).hash} ${route.request().url()}`)
    return route.abort()
  })
  for (const place of PLACES) {
    await page.evaluate(`location.hash = '#${place}'`)
    await expect.poll(() => page.evaluate('location.hash')).toBe(`#${place}`)
    await page.waitForLoadState('networkidle')
    await page.getByText('stranger.invalid').or(page.getByRole('heading')).first().waitFor()
  }
  await button(page, 'AI 调用记录').click()
  await button(page, '查看详情').first().click()
  await shown(page, '在浏览器中打开')
  expect([...asked]).toEqual([])
  expect(studio.pageErrors).toEqual([])
})
