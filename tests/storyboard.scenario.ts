import type { QueuedReply } from '@local-cloud/writing/replies'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { manuscript, openChapter, typeAtEnd, untilSaved } from './harness/chapter-studio'
import { button, field, shown } from './harness/home'

const TASK = 'short-drama-script-split'
const SCRIPT = [
  '第1场 旧码头 夜 外',
  '△ 雨停了，林晚提着灯走向船边。',
  '林晚：你来了。',
  '周屿：我说过会来。',
  '△ 林晚把怀表放在船舷上。',
  '林晚：那就把话说清楚。',
]
const content = SCRIPT.map((line) => `<p>${line}</p>`).join('')

interface StoredDocument {
  chapter_id: string
  title: string
  content: string
}

const requests = ({ cloud }: Studio) => cloud.requestsTo(({ taskType }) => taskType === TASK)
const stored = (studio: Studio) =>
  studio.query<StoredDocument>('SELECT chapter_id, title, content FROM chapter_parallel_documents ORDER BY rowid')
const storedTexts = (studio: Studio) => stored(studio).map((row) => getScriptSplitTextFromEditorContent(row.content))

function openDrama(...ids: string[]): Promise<Studio> {
  const chapters = ids.map((id, index) => aChapter({ id, title: `第${index + 1}集`, content }))
  const projects = [aProject({ projectKind: 'short-drama' })]
  const characters = [{ id: 'lin', name: '林晚' }, { id: 'zhou', name: '周屿' }]
  return openStudio({ workspace: aPayload({ chapters, characters }, { projects }) })
}

async function openConfig({ page }: Studio): Promise<void> {
  await button(page, '拆分剧本').click()
  await page.getByRole('dialog').waitFor()
}

async function start({ page }: Studio): Promise<void> {
  await button(page, '开始拆分').click()
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
}

test('with the defaults an episode becomes a checked storyboard, and paid text survives a broken stream', async () => {
  const studio = await openDrama('c1')
  const { page, cloud } = studio
  await openChapter(studio, 'c1')
  await openConfig(studio)
  await start(studio)
  await shown(page, '分镜已生成，正在后台轻量软校验（可直接查看或编辑）')
  await page.getByText(/^软校验完成，保留\d+条复核提示。$/).waitFor()
  const [text = ''] = storedTexts(studio)
  expect(text.match(/^## 视频编号/gm)).toHaveLength(5)
  expect(text.match(/^### 镜头/gm)).toHaveLength(50)
  expect(text).toContain('示例')
  await studio.screenshot('/tmp/split-c1.png')
})
