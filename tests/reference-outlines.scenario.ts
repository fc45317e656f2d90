import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button } from './harness/home'
import { APP_STORE } from './harness/interface'
import { waitFor } from './waits'

const PLOTS = ['退婚宴上，她当众撕掉婚书，把账本推到众人面前。', '旧友带着假证人出现，她只能先认下罪名。']
const outlineOf = (numbers: number[]) =>
  numbers.map((number) => `第${number}集 ${number % 2 ? '反击' : '失守'}\n${PLOTS[number % 2]}\n`).join('\n')
const upTo = (last: number) => Array.from({ length: last }, (_, index) => index + 1)

/** The files of all shows have the same name. */
async function importOutline(studio: Studio, show: string, text: string): Promise<void> {
  const folder = join(studio.filesDir, show)
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, '集纲.txt'), text)
  await studio.chooseFiles([join(folder, '集纲.txt')], () => button(studio.page, '导入集纲').click())
}

interface Filed {
  workId: string
  granularity: string
  label: string
}

const documents = (studio: Studio) =>
  studio.query<Filed>(`SELECT metadata_json ->> '$.referenceWorkId' AS workId,
    metadata_json ->> '$.plotGranularity' AS granularity, metadata_json ->> '$.nodeLabel' AS label
    FROM knowledge_documents ORDER BY metadata_json ->> '$.chunkOrder'`)
const works = (studio: Studio) => studio.query<{ id: string }>('SELECT id FROM reference_works')

test('the outlines of two shows stay apart, and outlive the project in which they came', async () => {
  const studio = await openStudio({ workspace: aPayload() })
  const { page, cloud } = studio
  await page.evaluate(`${APP_STORE}.showView('deconstruction-library')`)

  await importOutline(studio, '甲', outlineOf([1, 2, 3, 3]))
  await page.getByText('集纲中出现重复集数：第3集。请合并后重新导入。').waitFor()
  expect([...works(studio), ...documents(studio)]).toEqual([])

  cloud.queueReply('reference-plot-deconstruct', { json: { nodeText: '她夺回了账本。' } }, { json: { nodeText: '' } })
  await importOutline(studio, '甲', outlineOf([...upTo(12), 15, 16, 17, 18, 19, 20]))
  await page.getByText('已无损导入《集纲》18 集，十集情节块正在后台生成。').waitFor()
  await page.getByText('后台十集块生成失败：第011-012集 的十集情节块没有返回内容').waitFor()
  const [first] = works(studio)
  expect(documents(studio).filter(({ granularity }) => granularity === 'single')).toHaveLength(18)
  await waitFor(() => expect(documents(studio)).toHaveLength(19))

  await button(page, '继续生成十集情节块').waitFor()
  await button(page, '重新解析集纲').click()
  await page.getByRole('dialog').getByRole('button', { name: '重新解析', exact: true }).click()
  await page.getByText('已重新识别《集纲》18 集，十集情节块正在后台重建。').waitFor()
  await page.getByText('《集纲》的十集情节块已在后台生成完成。').waitFor()
  const whole = documents(studio)
  expect(whole).toHaveLength(21)
  expect(whole.filter(({ granularity }) => granularity === 'ten').map(({ label }) => label)).toEqual([
    '第001-010集',
    '第011-012集',
    '第015-020集',
  ])

  await importOutline(studio, '乙', outlineOf([1, 2]))
  await page.getByText('已无损导入《集纲》2 集，十集情节块正在后台生成。').waitFor()
  await waitFor(() => expect(documents(studio)).toHaveLength(24))
  await button(page, '删除这部作品').click()
  await button(page, '删除').click()
  await waitFor(() => expect(works(studio)).toEqual([first]))
  await page.evaluate(`${APP_STORE}.deleteProject('p1')`)
  await studio.restart()
  expect(works(studio)).toEqual([first])
  expect(documents(studio)).toEqual(whole)
  const shown = `${APP_STORE}.knowledgeDocuments.length`
  expect(await studio.page.evaluate(shown)).toBe(21)
  expect(studio.pageErrors).toEqual([])
})
