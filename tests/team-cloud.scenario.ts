import { expect, it } from 'vitest'
import { openTeamWithCloudProcess } from './harness/team'

it('two members of one team share a cloud, which still knows them after a hard end', async () => {
  const { cloud, addStudio } = await openTeamWithCloudProcess()
  const studios = [await addStudio(), await addStudio()]
  const { url } = cloud
  await cloud.kill()
  await cloud.start()
  expect(cloud.url).toBe(url)
  const answers = await Promise.all(studios.map((studio) => studio.call('refreshDuskmereMe', undefined)))
  const [a, b] = answers.map((answer) => answer.success && answer.result)
  expect(a).toMatchObject({ user: { name: '作者甲' }, activeTeamId: 'team-novel' })
  expect(b).toMatchObject({ user: { name: '作者乙' }, activeTeamId: 'team-novel' })
})
