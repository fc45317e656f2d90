import { expect, test } from 'vitest'
import { parseCloudImageResponseAsDataUrl } from './upscale-answer'

const BASE64 = Buffer.from('\xff\xd8\xff-picture-', 'latin1').toString('base64')
const dataUrl = `data:image/jpeg;base64,${BASE64}`

test.each([
  [{ result: BASE64 }, { dataUrl, mimeType: 'image/jpeg' }],
  [JSON.stringify({ data: [{ b64_json: BASE64, revised_prompt: '港' }] }), { dataUrl, revisedPrompt: '港' }],
  [{ images: [dataUrl] }, { dataUrl }],
  [{ data: JSON.stringify({ imageUrl: dataUrl, revisedPrompt: '港' }) }, { dataUrl, revisedPrompt: '港' }],
  [{ success: false, message: '额度不足' }, { message: '额度不足' }],
  [{ success: false }, { message: '云端高清放大失败' }],
  [{ output: ['已为你生成图片'] }, { message: expect.stringContaining('包装文本') }],
  [{ success: true, data: {} }, { message: '云端高清放大成功，但没有返回图片数据。' }],
])('the upscale line answers %j', async (body, expected) => {
  expect(await parseCloudImageResponseAsDataUrl(Response.json(body)).catch((error) => error)).toMatchObject(expected)
})
