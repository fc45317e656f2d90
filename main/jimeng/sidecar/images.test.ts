import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { asRecord, type UnknownRecord } from '@shared/values'
import { afterAll, expect, it } from 'vitest'
import { generateImagesWithRetry } from './images'
import { serveJimeng } from './testing'

const service = await serveJimeng()
const folder = mkdtempSync(join(tmpdir(), 'plotvane-1006-'))
afterAll(() => rmSync(folder, { recursive: true }))

const pictures = ['a.png', 'b.png'].map((name) => join(folder, name))
for (const path of pictures) writeFileSync(path, path)

const generate = (options: Parameters<typeof generateImagesWithRetry>[2] = {}, model = '4.7', prompt = '一只猫') =>
  generateImagesWithRetry(`jimeng-local/image-${model}`, prompt, options, service.sessionId)

/** The one ability of a submission's draft, and what it reports. */
function submitted(index = 0) {
  const { draft, body } = service.submissions[index]!
  const [component] = draft.component_list as [{ abilities: UnknownRecord }]
  const { core_param, ability_list } = asRecord(component.abilities.generate ?? component.abilities.blend)
  const { sceneOptions } = JSON.parse(String(body.metrics_extra))
  return { core_param, ability_list, scene: JSON.parse(sceneOptions)[0] }
}

it('goes down to 2k when the credit does not suffice for 4k, with new uploads', async () => {
  service.refusals = [{ ret: '1006', errmsg: '余额' }]
  const { historyId, urls } = await generate({ resolution: '4k', referenceImagePaths: pictures })
  expect(urls).toEqual([`${service.origin}/results/${historyId}.png?sign=1`])

  expect(service.submissions).toHaveLength(2)
  expect(submitted(0)).toMatchObject({ core_param: { large_image_info: { resolution_type: '4k' } } })
  const { core_param, ability_list, scene } = submitted(1)
  expect(core_param).toMatchObject({
    model: 'high_aes_general_v43',
    prompt: '####一只猫',
    large_image_info: { resolution_type: '2k', width: 2052, height: 2044 },
  })
  expect(scene).toMatchObject({
    abilityList: [{}, {}],
    reportParams: { extraVipFunctionKey: 'high_aes_general_v43-2k' },
  })
  const uris = Array.from(ability_list as { image_uri_list: string[] }[], (ability) => ability.image_uri_list[0]!)
  expect(uris.map((uri) => service.uploadOf(uri)?.bytes.toString())).toEqual(pictures)
  expect(service.uploads()).toHaveLength(4)
})

it.each([
  [{}, '5.0-lite', '两只猫', 5, 2052, 3],
  [{ ratio: '1:1', resolution: '8k' }, '4.0', '7:5 还是 4：3 横屏', 4, 2051, 4],
  [{ ratio: '9:16', resolution: '4k' }, '4.0', '横屏', 8, 4103, 1],
  [{ ratio: '5:4', resolution: '2k' }, '3.0', '宽屏', 2, 1025, 1],
])('draws with %j of model %s: %s', async (options, model, prompt, image_ratio, width, benefitCount) => {
  await generate(options, model, prompt)
  const { core_param, scene } = submitted()
  expect(core_param).toMatchObject({ prompt, image_ratio, large_image_info: { width } })
  expect(scene).toMatchObject({ benefitCount })
})

it.each([
  ['2038', '内容由于合规问题已被阻止生成', 1],
  ['7', '生成失败 (failCode: 7)', 1],
  ['2039', '积分不足，已降至最低画质仍然不足', 2],
])('tells why a record failed with %s', async (failCode, message, submissions) => {
  service.failCode = failCode
  await expect(generate({ resolution: '4k' })).rejects.toThrow(message)
  expect(service.submissions).toHaveLength(submissions)
})

it('bears with a connection that is gone for long, and pays once', async () => {
  const cut = '/mweb/v1/get_history_by_ids'
  const generated = generate()
  service.cutPath = cut
  await expect.poll(() => service.requests.filter((request) => request.endsWith(cut)).length).toBeGreaterThan(100)
  service.cutPath = undefined
  expect((await generated).urls).toHaveLength(1)
  expect(service.submissions).toHaveLength(1)
})

it('submits nothing that cannot succeed or is no longer wanted', async () => {
  await expect(generate({}, '9')).rejects.toThrow('jimeng-local/image-9')
  await expect(generate({ referenceImagePaths: Array(11).fill('a') })).rejects.toThrow('最多支持 10 张参考图')
  // The digits of a path say nothing of the credit.
  const missing = join(folder, 'none.png')
  await expect(generate({ resolution: '4k', referenceImagePath: missing })).rejects.toThrow(`文件不存在: ${missing}`)
  expect(service.requests).toEqual([])
  const cancelled = { shouldCancel: () => true }
  await expect(
    generateImagesWithRetry('jimeng-local/image-4.7', 'p', {}, service.sessionId, cancelled),
  ).rejects.toThrow()
  expect(service.submissions).toEqual([])
})
