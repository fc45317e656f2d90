import { startStore } from '@renderer/testing/store-fixture'
import { normalizeGlobalAssistantProposal } from '@shared/assistant/proposals'
import { bookOf } from '@shared/chapters/book'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { waitFor } from '@tests/waits'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test } from 'vitest'
import { createApp, h } from 'vue'
import { buildRawEpisodeOutlineProposal, parseRawEpisodeOutlineCreates } from './episode-import'
import { useProposal } from './use-proposal'

async function openProposal(
  lists: object,
  work: (proposal: ReturnType<typeof useProposal>) => void,
  payload?: Parameters<typeof startStore>[0],
) {
  const { store, pinia } = await startStore(payload)
  const id = store.createCharacter({ name: '林晚', description: '摆渡人' })
  store.updateAssistantSessionProposal({ proposal: normalizeGlobalAssistantProposal(lists) })
  store.registerManualTask({
    key: `character-image:p1:${id}:1`,
    kind: 'character',
    label: '角色图片',
    panel: 'characters',
  })
  const Page = {
    setup() {
      work(useProposal())
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Page))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  return store
}

test('whoever lets the assistant delete a character learns what is still being made for it', async () => {
  const deletion = { characterDeletes: [{ matchName: '林晚', reason: '重复' }] }
  const store = await openProposal(deletion, ({ files, applyFiles }) => void applyFiles(files.value))
  await waitFor(() => expect(document.body.textContent).toContain('“林晚”还有内容正在生成，删除后就收不到了'))
  expect(store.characters).toHaveLength(1)
})

test('what was turned down in the review is not written back with the rest', async () => {
  const characterCreates = ['船夫', '债主'].map((name) => ({ name, description: '新角色' }))
  const store = await openProposal({ characterCreates }, ({ files, decisions, applyAll }) => {
    decisions.set(files.value[0]!.id, 'rejected')
    void applyAll()
  })
  const button = () => [...document.querySelectorAll('button')].find((one) => one.textContent === '只写回其余的')
  await waitFor(() => expect(button()).toBeDefined())
  button()?.click()
  await waitFor(() => expect(store.characters.map(({ name }) => name)).toEqual(['债主', '林晚']))
  expect(store.activeGlobalAssistantSession?.proposal?.characterCreates).toMatchObject([{ name: '船夫' }])
})

test.each([[[5]], [[2, 5]]])(
  'a plan that is pasted up to %j is that of the scripts without one, also taken over piece by piece',
  async (ends) => {
    const names = ['送葬', '铺子', '船漆', '绝交', '出海']
    const plan = names.map((name, at) => `第${at + 1}集：${name}`)
    const paste = (from = 0, to = from) =>
      buildRawEpisodeOutlineProposal(
        parseRawEpisodeOutlineCreates(
          plan
            .slice(from, to)
            .map((title) => `${title}\n那天起了雾。`)
            .join('\n'),
        ),
        [],
      )
    const chapters = ['葬礼', '遗嘱', '验尸', '对质'].map((name, at) =>
      aChapter({ id: `c${at}`, title: `第${at + 1}集：${name}`, content: '<p>灯灭了。</p>' }),
    )
    let proposal!: ReturnType<typeof useProposal>
    const store = await openProposal(
      paste(0, ends[0]),
      (opened) => {
        proposal = opened
      },
      aPayload({ chapters }, { projects: [aProject({ projectKind: 'short-drama' })] }),
    )
    const take = async (name: string, edit = (text: string) => text) => {
      const file = proposal.files.value.find(({ title }) => title.includes(name))!
      await proposal.applyFiles([file], { [file.id]: { base: file.newText, text: edit(file.newText) } })
    }
    if (ends.length === 1) await take('船漆')
    await take('送葬', (text) => text.replace('雾', '风'))
    await take('铺子')
    if (ends.length > 1) store.updateAssistantSessionProposal({ proposal: paste(...ends) })
    proposal.decisions.set(proposal.files.value.at(-1)!.id, 'rejected')
    if (ends.length > 1) await take('船漆')
    await take('绝交')
    expect(store.chapters.map((chapter) => [chapter.title, bookOf(store).itemOf(chapter)?.title])).toEqual(
      chapters.map(({ title }, at) => [title, plan[at]]),
    )
    expect(store.outlineItems.map(({ title }) => title)).toEqual(plan.slice(0, 4))
    expect(proposal.files.value.map(({ id }) => proposal.decisions.get(id))).toEqual(['rejected'])
  },
)

test('the review says which script a pasted plot is for, and its author may say that it is for none', async () => {
  const pasted = parseRawEpisodeOutlineCreates('第2集：夜宴\n仇人都在席上。\n第3集：船漆\n指甲里有船漆。')
  const chapters = ['葬礼', '遗嘱', '验尸'].map((name, at) =>
    aChapter({ id: `c${at}`, title: `第${at + 1}集：${name}`, content: '<p>灯灭了。</p>' }),
  )
  let proposal!: ReturnType<typeof useProposal>
  const store = await openProposal(
    buildRawEpisodeOutlineProposal(pasted, []),
    (opened) => {
      proposal = opened
    },
    aPayload({ chapters }, { projects: [aProject({ projectKind: 'short-drama' })] }),
  )
  const [file] = proposal.files.value
  expect(proposal.files.value.map(({ texts }) => texts.toldBy)).toEqual(['第2集：遗嘱', '第3集：验尸'])
  const text = file!.newText.replace('对应正文：第2集：遗嘱', '对应正文：')
  void proposal.applyFiles(proposal.files.value, { [file!.id]: { base: file!.newText, text } })
  await waitFor(() => expect(document.body.textContent).toContain('把后面写好的 2 集往后移吗？'))
  const move = [...document.querySelectorAll('button')].find((button) => button.textContent?.includes('往后移'))
  move?.click()
  await waitFor(() =>
    expect(store.chapters.map((chapter) => [chapter.title, bookOf(store).itemOf(chapter)?.title])).toEqual([
      ['第1集：葬礼', undefined],
      ['第2集：夜宴', '第2集：夜宴'],
      ['第3集：遗嘱', undefined],
      ['第4集：验尸', '第4集：船漆'],
    ]),
  )
})
