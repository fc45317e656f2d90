import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { sourceFieldsOf } from '@shared/chapters/source-mark'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { aParallelDocument } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { keepStanding } from './standing'

test.each([
  ['文静推门，窗外明月高悬。', '昭宁推门，窗外明月高悬。'],
  ['明月推门，窗外明月高悬。', '知意推门，窗外明月高悬。'],
  ['周明月儿推门。', '周明月儿推门。'],
  ['周明月推门。', '周知意推门。', '明月推门。', '知意推门。'],
  ['周明月推门，明月高悬。', '周知意推门，明月高悬。', '一轮明月照着周明月。', '一轮明月照着周知意。'],
])('a new name takes the place of the old one, also where that was short, and of no other word: %s', async (...row) => {
  const [action, present, filmed = action, kept = present] = row
  const { store } = await startStore(libraryOf(1))
  store.createCharacter({ name: '沈昭宁', formerNames: ['沈文静'] })
  store.createCharacter({ name: '周知意', formerNames: ['周明月'] })
  store.createCharacter({ name: '周明月儿' })
  const then = `1-1 仓库 夜 内\n△${action}\n周明月：谁在外面？`
  const script = `1-1 仓库 夜 内\n△${present}\n周知意：谁在外面？\n1-2 码头 夜 内\n阿满：船来了！`
  const replaced = aParallelDocument({
    ...sourceFieldsOf(then),
    chapterId: 'p1-c1',
    storyboardOptions: normalizeStoryboardOptions({}),
    content: `<h2>视频编号 01｜仓库</h2><p>${filmed}周明月：“谁在外面？”</p>`,
  })
  const output = '## 视频编号 01｜门\n周知意：“谁在外面？”\n## 视频编号 02｜码头\n阿满：“船来了！”'
  const episode = { projectId: 'p1', chapterId: 'p1-c1', script, documentId: replaced.id, replaced, documents: [] }
  const { storyboard } = await keepStanding(output, replaced, episode)
  expect(storyboard).toContain(`${kept}周知意：“谁在外面？”`)
})
