// Who writes after waiting: the author in a form or at the text while others save, and the AI.
import { promptOf } from '@local-cloud/writing/request'
import { sampleAnswer } from '@local-cloud/writing/sample'
import { serveModel } from '@local-cloud/writing/testing'
import { deferred, delay } from '@shared/async/waits'
import { openRecordAsItIs } from '../harness/assets'
import { button, field } from '../harness/home'
import { APP_STORE } from '../harness/interface'
import { choosePanel } from '../harness/workbench'
import { PATIENCE_MS } from '../patience'
import { type Desk, inStore } from './edits'
import type { Entry } from './ledger'
import type { Machine } from './machines'

interface Thought {
  studio: Machine
  /** The character's name, by which the model knows what it is asked. */
  name: string
  text: string
  until: Promise<void>
  release(): void
}

export type LateModel = Awaited<ReturnType<typeof startLateModel>>

/** Thinks about each character until it is told to answer. */
export async function startLateModel() {
  const thoughts: Thought[] = []
  const server = await serveModel(async (body) => {
    const prompt = promptOf(body)
    const thought = thoughts.findLast(({ name }) => prompt.includes(name))
    await thought?.until
    return { deltas: [thought ? JSON.stringify({ appearanceDescription: thought.text }) : sampleAnswer(body)] }
  })
  return { ...server, thoughts }
}

const LABELS = { description: '角色简介', appearanceDescription: '基础外型描述' } as const
type Text = keyof typeof LABELS

const isHere = (desk: Desk, { id }: Entry) =>
  inStore<boolean>(desk, `return held.characters.some(({ id }) => id === ${JSON.stringify(id)})`)

const showWorkbench = (desk: Desk) => inStore(desk, `store.setPanel('overview')`)

async function openForm(desk: Desk, { id }: Entry, text: Text) {
  const { page } = desk.studio
  await showWorkbench(desk)
  await choosePanel(page, '角色图鉴')
  await openRecordAsItIs(page, id)
  if (text === 'appearanceDescription') await page.getByRole('tab', { name: '外型', exact: true }).click()
  return page.getByRole('dialog', { name: '编辑角色', exact: true })
}

/** Others write on the character while its form is open. Whoever saves after them sees it, and decides. */
export async function fillInForm(desk: Desk, entry: Entry, meanwhile: () => Promise<unknown>): Promise<boolean> {
  const { studio, random, author } = desk
  const { page } = studio
  if (!(await isHere(desk, entry))) return false
  const text = random.pick(['description', 'appearanceDescription'] as const)
  const form = await openForm(desk, entry, text)
  const value = random.text(8)
  // In one turn of the page, since the form follows its record.
  let before = await field(page, LABELS[text]).evaluate((input: HTMLTextAreaElement, typed) => {
    const shown = input.value
    input.value = typed
    input.dispatchEvent(new Event('input'))
    return shown
  }, value)
  await meanwhile()
  await button(form, '保存').click()
  while (await form.isVisible()) {
    // In one turn, too, since another text brings another question.
    const asked = await page.evaluate(() => {
      const dialog = [...document.querySelectorAll('[role="dialog"][aria-label="这里在别处也改过"]')].at(-1)
      const buttons = [...(dialog?.querySelectorAll('button') ?? [])]
      buttons.find(({ textContent }) => textContent?.includes('用我填写的保存'))?.click()
      return dialog?.textContent
    })
    before = /现在的内容：\n(.*?)\n\n你填写的内容：/s.exec(asked ?? '')?.[1] ?? before
    await delay(50)
  }
  entry.writes.push({ author, field: text, value, before })
  return true
}

/** In the editor, while another saves the same chapter. */
export async function typeInEditor(desk: Desk, entry: Entry, meanwhile: () => Promise<unknown>): Promise<boolean> {
  const { studio, random, author } = desk
  const id = JSON.stringify(entry.id)
  const isOpen = await inStore<boolean>(
    desk,
    `if (!held.chapters.some((chapter) => chapter.id === ${id})) return false
    store.openChapterStudio(${id})
    return true`,
  )
  if (!isOpen) return false
  await studio.page.locator('.manuscript[contenteditable="true"]:focus').waitFor()
  const writing = meanwhile()
  for (let pauses = random.between(1, 6); pauses > 0; pauses--) {
    const typed = await studio.page.evaluate((text) => {
      const editor = document.querySelector('.manuscript')!
      const before = editor.textContent ? editor.innerHTML : ''
      getSelection()?.selectAllChildren(editor)
      getSelection()?.collapseToEnd()
      document.execCommand('insertText', false, text)
      return { before, value: editor.innerHTML }
    }, random.text(4))
    entry.writes.push({ author, field: 'content', ...typed })
    await delay(random.between(0, 700))
  }
  await writing
  await showWorkbench(desk)
  return true
}

/** The answer may take the place of the text that it was asked about, and of no other. */
export async function askModel(desk: Desk, entry: Entry, { thoughts }: LateModel): Promise<boolean> {
  const { studio, random, author } = desk
  if (thoughts.some(({ name }) => name === entry.id) || !(await isHere(desk, entry))) return false
  const [{ promise: until, resolve: release }, text] = [deferred<void>(), random.text(8)]
  const form = await openForm(desk, entry, 'appearanceDescription')
  thoughts.push({ studio, name: entry.id, text, until, release })
  const before = await field(studio.page, LABELS.appearanceDescription).inputValue()
  await button(form, 'AI 生成外型').click()
  await button(form, '取消').click()
  await form.waitFor({ state: 'hidden' })
  // It is acknowledged by nobody, so it need not be kept once the author has written another.
  entry.writes.push({ author, field: 'appearanceDescription', value: text, before, acknowledged: false })
  return true
}

/** Resolves when no studio waits for the model any more. */
export async function answerAll({ thoughts }: LateModel): Promise<void> {
  const patience = AbortSignal.timeout(PATIENCE_MS)
  for (const { release } of thoughts) release()
  for (const { studio, name } of thoughts) {
    while (await studio.page.evaluate(`${APP_STORE}.isAiTaskRunning('character-appearance:${name}')`))
      await delay(50, patience)
  }
  // Not before: a request can still be on its way to the model.
  thoughts.length = 0
}
