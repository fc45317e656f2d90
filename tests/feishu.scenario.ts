import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { aPicture } from '@main/assets/testing'
import { aCharacter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { createFeishuBridge, FEISHU, FEISHU_FILES } from './harness/feishu-bridge'
import { button } from './harness/home'
import { openPanel, shows } from './harness/workbench'

const BOOK = '雾港来信'
const LINK = 'https://feishu.invalid/base/1'

/** An opener of the test's own, which writes down what it is given. */
function withOpener(userDataDir: string) {
  const folder = join(dirname(userDataDir), 'bin')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'opened'), '')
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\necho "$1" >> "${folder}/opened"\n`, { mode: 0o755 })
  return { PATH: folder + delimiter + process.env.PATH }
}

test('the local cloud says that it has no Feishu, and nothing reads as connected', async () => {
  const studio = await openStudio({ workspace: aPayload() })
  await openPanel(studio, BOOK, '项目设置')
  await shows(studio.page, '本地云没有连接飞书，需要换用带飞书桥接的云端。')
  await shows(studio.page, '未连接')
  for (const name of ['连接飞书账号', '检查并连接', '同步到飞书', '从飞书导入']) {
    expect(await button(studio.page, name).isDisabled()).toBe(true)
  }
})

test.skipIf(process.platform !== 'linux')('an author connects, binds, imports a Base and publishes to it', async () => {
  const base = createFeishuBridge()
  const characters = ['a', 'b'].map((id) => aCharacter({ id, name: '阿福' }))
  base.state.session.permissionStatus = 'missing_permission'
  const studio = await openStudio({
    workspace: aPayload({ characters }),
    cloud: { routes: base.routes },
    env: withOpener,
  })
  const { cloud } = studio
  const press = (name: string) => button(studio.page, name).click()
  const see = (text: string) => shows(studio.page, text)
  const opened = () => readFileSync(join(dirname(studio.userDataDir), 'bin', 'opened'), 'utf8')
  await openPanel(studio, BOOK, '项目设置')

  await see('缺少权限')
  const { authorizeUrl } = base.state
  base.state.authorizeUrl = 'file:///etc/passwd'
  expect(await studio.call('startFeishuAuth', {})).toMatchObject({ success: false })
  Object.assign(base.state, { authorizeUrl, authResults: ['pending', 'pending', 'success'] })
  await press('连接飞书账号')
  await see('已打开飞书授权页，请在浏览器中完成授权')
  await see('飞书账号已连接，可以粘贴任意有权限的 Base 链接')
  await expect.poll(opened).toBe(`${authorizeUrl}\n`)
  expect(cloud.requestsTo(`${FEISHU}/auth/start`).at(-1)?.body).toEqual({ projectId: 'p1', forceReauthorize: true })

  await press('检查并连接')
  await see('请粘贴飞书多维表格链接')
  await studio.page.getByLabel('制作协作表链接').fill(LINK)
  const outage = cloud.fault({ path: `${FEISHU}/bindings`, status: 502, body: '', times: Number.POSITIVE_INFINITY })
  await press('检查并连接')
  await see('连接飞书制作协作表失败（HTTP 502）')
  outage.release()
  await press('检查并连接')
  await see('飞书制作协作表已连接，三张资产表和字段检查通过')

  const picture = async (colour: string) => [base.attach(`${colour}.png`, await aPicture(colour))]
  const voiceAttachments = [base.attach('林岚.wav', Buffer.from('RIFF0000WAVEfmt '), 'audio/wav')]
  base.state.rows = {
    character: [
      { syncKey: 'c1', displayName: '林岚', images: await picture('red'), voiceAttachments },
      { syncKey: 'c2', displayName: '冬装', rowRole: 'variant', parentSyncKey: 'c1', images: await picture('white') },
      { syncKey: 'c3', displayName: '阿福' },
    ],
    scene: [{ syncKey: 's1', displayName: '客栈', images: await picture('brown') }],
    prop: [{ syncKey: 'p1', displayName: '铜镜' }],
  }
  await studio.page.getByLabel('资产来源链接').fill(LINK)
  await press('从飞书导入')
  await see('飞书资产部分同步完成：扫描 5 行，新增资产 4，新增图片 3，已有图片跳过 0，待确认 1（处理后可再次补充）')
  await see('有 1 行未能安全匹配，已保留本地数据：人物·阿福')
  const downloads = cloud.requestsTo(FEISHU_FILES).length
  await press('从飞书导入')
  await see('新增资产 0，新增图片 0，已有图片跳过 3')
  expect(cloud.requestsTo(FEISHU_FILES)).toHaveLength(downloads)

  base.state.holdsJob = true
  await press('同步到飞书')
  await see('写入人物、场景和道具')
  await studio.killHost()
  await studio.start()
  const stored = await studio.call('loadWorkspace', undefined)
  expect(stored.payload?.workspaces.p1?.characters[0]).toMatchObject({
    name: '林岚',
    characterImages: [expect.any(String), expect.any(String)],
    voiceReference: { fileName: '林岚.wav', provider: 'feishu' },
  })
  await openPanel(studio, BOOK, '项目设置')
  await see('写入人物、场景和道具')
  base.state.holdsJob = false
  await see('同步成功')
  await press('同步到飞书')
  await see('飞书同步完成：新增 6、更新 0、跳过 0、标记删除 0')

  await press('解除')
  await press('解除绑定')
  await see('已解除飞书绑定，飞书中的数据保持不变')
  expect(studio.pageErrors).toEqual([])
  expect(studio.output).not.toMatch(/signature=|token-\d/)
})
