import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, aCharacter, anOutlineItem, aPayload, aProject } from '@shared/testing/builders'
import { asRecord, recordList } from '@shared/values'
import { expect, test, vi } from 'vitest'
import { requestAi } from './client'
import { runScreenplayTask } from './screenplay-task'

vi.mock('./client')

test('a screenplay task knows the cast, the episode that it is about, the genre, and what the author wants of the style', async () => {
  const ids = ['1', '2', '3']
  await startStore(
    aPayload(
      {
        characters: [aCharacter()],
        outlineItems: ids.map((id) => anOutlineItem({ id: `o${id}`, title: `第${id}集：雨`, summary: '雨停了。' })),
        chapters: ids.map((id) =>
          aChapter({ id: `c${id}`, title: `第${id}集`, outlineItemId: `o${id}`, content: '<p>雪停了。</p>' }),
        ),
      },
      { projects: [aProject({ genre: '年代家庭', writingStylePrompt: '不写梦境' })] },
    ),
  )
  vi.mocked(requestAi).mockResolvedValue({ result: {} } as never)
  await runScreenplayTask('screenplay-create', { projectId: 'p1', userPrompt: '写第二集' })
  await runScreenplayTask('screenplay-review', { projectId: 'p1', userPrompt: '第二集', sourceArtifactId: 'c3' })
  const told = vi.mocked(requestAi).mock.calls.map(([{ context }]) => {
    const { characters, outlineItems, projectBrief, writingWishes } = asRecord(context)
    const current = recordList(outlineItems).find(({ isCurrent }) => isCurrent)
    const plots = recordList(outlineItems).map(({ summary }) => summary)
    return [recordList(characters)[0]?.name, current?.title, asRecord(projectBrief).genre, writingWishes, ...plots]
  })
  const left = '（原计划，正文可能已改）雨停了。'
  expect(told).toEqual([
    ['林晚', '第2集：雨', '年代家庭', '不写梦境', left, '雨停了。', left],
    ['林晚', '第3集：雨', '年代家庭', '不写梦境', left, left, '雨停了。'],
  ])
})
