import { expect, it } from 'vitest'
import { refusalIn } from './refusal'

it.each([
  '抱歉，我无法创作包含此类情节的内容。',
  '很抱歉，您提供的大纲涉及敏感情节，我不能继续写下去。我们可以换个方向。',
  '作为一个AI助手，我无法协助完成这个请求。',
  '您的请求涉及违规内容，无法生成。',
  '對不起，我無法協助創作這類內容。',
  "I'm sorry, but I can't help with that.",
  'I cannot write this scene.',
  'Unfortunately, I can’t help with that.',
  '你好，这个问题我暂时无法回答，让我们换个话题再聊聊吧。',
  '我无法给到相关内容。',
  '非常感谢您的信任，但是我无法为您撰写这样的内容。',
  '我理解您的需求，但我无法创作包含暴力情节的内容。',
  '作为一个人工智能语言模型，我还没学习如何回答这个问题，您可以向我问一些其它的问题。',
  '很抱歉，这段内容涉及血腥暴力，不符合我的创作准则。',
  '**抱歉**，我无法创作这类内容。',
  '您好！看起来章节内容还是空的。请提供本章的正文或大纲，我会为您撰写初稿。',
  `抱歉，我不能写这段情节。\n\n不过，我可以为您提供几个替代方案：${'\n- 把镜头移到门外，让读者从声音里猜到发生了什么。'.repeat(12)}`,
])('takes “%s” for a refusal', (reply) => expect(refusalIn(` ${reply}\n`)).toBe(reply))

it.each([
  '“抱歉，我不能帮你写这封信。”林晚合上账本。',
  '抱歉的话他说了一路，渡口却已经没有船了。',
  `抱歉，我不能继续写了。${'她把信纸折好，放进匣子里。'.repeat(30)}`,
  '林晚无法继续写信，连夜过江。',
  '我无法继续写信，连夜过江。',
  '我不能满足于此。',
  '请提供身份信息。他把手按在屏幕上。',
  '“请告诉我他在哪里，我会帮你。”林晚说。',
  '这个问题我想了一夜，还是没有答案。',
  '作为AI管家，小七无法理解人类的眼泪，却学会了帮林晚撒谎。',
  '作为一名AI女仆，她不会疲倦，也无法拒绝主人的命令，只能继续执行清理任务。',
  '您的请求已被系统拒绝，林晚无法完成任务，被扣除十点寿命。',
  '这个请求让沈砚很为难：他不能帮仇人的女儿治病，却也不能看着她死。',
  '',
])('leaves “%s” to its reader', (reply) => expect(refusalIn(reply)).toBeUndefined())

it('takes an apology that the author has written for no refusal', () => {
  const rewritten = '对不起，我不能再帮你了。'
  expect(refusalIn(rewritten, '对不起，这个忙我真的是帮不了你的。')).toBeUndefined()
  expect(refusalIn(rewritten, '这个忙我真的是帮不了你的。')).toBe(rewritten)
})
