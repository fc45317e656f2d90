import { describe, expect, it } from 'vitest'
import { readDocument, readManuscript } from './manuscript'
import { isSaid, SAYINGS } from './sayings'

const BODY = '船到江心，灯灭了。\n\n“谁？”林晚按住船舷。\n\n没有人答她。'
const TITLE = { title: '第1章 夜渡' }

describe('a manuscript', () => {
  it.each([
    `好的，以下是第1章《夜渡》的完整正文：\n\n---\n\n# 第一章 夜渡\n\n${BODY}\n\n（本章完，全文约3012字）`,
    `以下是修复后的正文：\n\n${BODY}\n\n---\n\n**修改说明：**\n1. 补上灯灭的原因。\n2. 删去旁白。`,
    `好的，我已按照审计意见修复全部问题，完整正文如下：\n${BODY}\n希望这个版本符合您的要求，如需调整请告诉我。`,
    `**修改说明**\n1. 补。\n\n---\n**正文：**\n\n${BODY}`,
    `第一章：夜渡\n${BODY}\n\n（未完待续）\n字数：3,012`,
    `第一章　夜渡\n\n${BODY}\n\n---\n*（正文完，约 210 字。如需扩写，请告诉我）*`,
    `以下是完整正文：\n\n\`\`\`\n${BODY}\n\`\`\`\n\n**创作说明：** 结尾留了钩子。`,
    `以下是完整正文：\n\n\`\`\`\n${BODY}\n\`\`\`\n\n以上删去了旁白。`,
    JSON.stringify({ title: '夜渡', content: BODY }),
    JSON.stringify({ title: '夜渡', paragraphs: BODY.split('\n') }),
    JSON.stringify({ chapter: { title: '夜渡', paragraphs: BODY.split('\n').map((text) => ({ text })) } }),
    `《夜渡》\n\n${BODY}\n\n【本章完】`,
    `${BODY}\n\n（完）`,
    `${BODY}\n\n【完】`,
    `${BODY}\n\n（未完待续……）\n\n*本章完 | 约3000字*`,
    `好的，我来续写：\n\n${BODY}\n\n—— 本章完 ——\n\n要不要我继续写第二章？`,
    `${BODY}\n\n（全文完）\n修改说明：删去了旁白。`,
    `${BODY}\n\n---\n\n（本章完，约七百三十字）\n\n---\n**修改说明：**\n1. 补。`,
    `以下是去除AI腔后的稿件：\n\n"${BODY}"\n\n---\n**修改说明**：\n1. 删。`,
    `### 第一章：夜渡\n\n${BODY}\n\n【第一章 完】\n\n---\n\n📊 **字数统计**：约450字\n🔖 **下章预告**：灯又亮了……\n\n以上就是第1章的初稿，如需扩写请告诉我~`,
    `好的，以下是续写内容：\n\n${BODY}\n\n⚠ 自检发现：末句重复，已修正如下：没有人答她。\n\n（约120字）需要我继续往下写吗？`,
    `改写后的文字如下：\n\n${BODY.replaceAll(/^/gm, '> ')}\n\n**改动说明：** 去掉了“又”。`,
    `${BODY}\n\n（约120字）需要我继续往下写吗？`,
    `${BODY}\n\n需要我继续推进剧情吗？`,
    `${BODY}\n\n需要续写下一章内容吗？`,
    `${BODY}\n\n说明：全文以第一人称叙述。`,
    `當然，這是根據您的要求改寫的內容：\n\n${BODY}\n\n未完待續\n\n**修改說明：**\n1. 刪去旁白。`,
    `\`\`\`markdown\n## 第1章\n${BODY}\n\`\`\``,
    `好的！下面开始写作。\n\n<正文>\n${BODY}\n</正文>\n\n备注：本章严格按照大纲创作。`,
    `第1章初稿如下：\n\n${BODY}\n\n您觉得怎么样？需要我继续写第二章吗？`,
    `【正文开始】\n${BODY}\n【正文结束】\n\n**本章亮点**\n1. 悬念迭起。`,
    `Sure! Here is the first chapter:\n\n${BODY}\n\nLet me know if you'd like any changes!`,
    `${BODY}\n\n如果您喜欢，我可以继续创作下一章。`,
    `${BODY}\n\n备注：本章为过渡章。\n\n是否需要调整节奏？`,
    `**改写后：**\n\n${BODY}\n\n**改写说明：**\n- 删去“仿佛”。\n- 短句更多。`,
    `以下是改好的稿件：\n\n${BODY}`,
    `改写版本：\n${BODY}\n\n主要改动：\n把旁白改成了动作。\n\n说明：润色时保留了人称。`,
    `去AI味后的正文：\n\n${BODY}\n\n以上是改写后的内容，希望对您有帮助！`,
    `扩写后：${BODY}\n\n您看这样可以吗？`,
    `【改写后】${BODY}`,
    `可以这样写：\n\n${BODY}\n\n这样更紧，也留住了灯。需要我继续调整吗？`,
    `你可以试试改成：\n${BODY}`,
    `好的，已为您润色如下：\n\n${BODY.replace('灯灭', '*灯灭*')}\n\n如有其他需要，请随时告诉我！`,
    `好的，我将为您创作第一章。\n\n${BODY}\n\n希望您喜欢这个版本！`,
    `以下是根据您提供的大纲创作的第1章初稿，约3000字：\n\n${BODY}\n\n以上就是第1章的全部内容，如有需要，我可以继续调整。`,
    `润色如下：\n\n${BODY}\n\n改写说明：将长句拆短，去除了“仿佛”。`,
    `**原文：**\n船到江心，灯像是灭了一样，四下里一片死寂，仿佛连风也停了下来。她不禁按住了船舷，问是谁。\n\n**改写后：**\n${BODY}`,
    `好的，我来改写这一段。\n\n${BODY}\n\n✅ 已去除AI腔\n✅ 保留对白`,
    `本章约2500字，按细纲完成。\n\n---\n\n${BODY}\n\n---\n\n已保留全部对白。\n期待您的反馈。`,
    `${BODY}\n\n**修改要点总结：**\n\n| 原文 | 修改 |\n| --- | --- |\n| 灯熄了 | 灯灭了 |`,
    `${BODY}\n\n（以上为改写后的内容，保留了原意）\n\n*续写约 80 字，承接上文。如需继续，请告诉我。*`,
    `修改说明：删去了旁白。\n\n${BODY}`,
    `收到，我会保持原有风格继续往下写。\n\n${BODY}\n\n如果你愿意，我还可以：\n- 再写一版更冷的\n- 把灯留到最后`,
    `以下是续写部分，延续了前文的氛围：\n\n${BODY}\n\n你觉得这个版本怎么样？如有任何修改意见，欢迎随时提出。`,
    `Here's the rewritten passage:\n\n${BODY}\n\nWould you like me to continue with the next chapter?`,
    `【续写内容】\n${BODY}\n\n如果你想，我可以接着写第二章，或者把这一章再压缩一些。`,
    ...['希望您满意！', '希望对你有帮助。', '祝您创作顺利！', '希望对您的创作有所帮助，祝您写作愉快！😊'].map(
      (wish) => `${BODY}\n\n${wish}`,
    ),
  ])('loses what was said around it (%#)', (reply) => {
    expect(readManuscript(reply, TITLE)).toBe(BODY)
  })

  it.each(SAYINGS)('knows “$says” by one pattern alone', (saying) => {
    expect(SAYINGS.filter((one) => isSaid(saying.says, [one]))).toEqual([saying])
  })

  it.each([
    `根据你的要求，我把这段改得更紧张了：\n\n${BODY}\n\n如果觉得合适，可以直接替换。`,
    `没问题！这是更紧张的版本：\n\n${BODY}\n\n---\n\n需要更冷一点的版本吗？`,
    `（接上文）\n\n${BODY}`,
    `修改建议：\n\n${BODY}\n\n如需我再压短一些，告诉我即可。`,
  ])('of a conversation loses more of it (%#)', (reply) => {
    expect(readManuscript(reply, { isTalk: true })).toBe(BODY)
  })

  it.each([
    '好的，他想，那就过江。\n船离了岸。',
    '改写的内容他一个字没看：\n“走。”',
    '以下是他留下的信：\n“别等我。”',
    '他翻开剧本，扉页上写着：\n“还我。”',
    '第一章写完那天，天亮了。\n他搁下笔。',
    '船夫说了三千字的故事。\n\n如果需要，他会再说一遍。\n\n（全书完）',
    '第二节课，铃声没响。\n没有人动。',
    '“走。”\n船离了岸。\n“好。”',
    '他数了三遍。\n\n以上是他记得的一切。',
    '信到这里就断了。\n\n如果您翻到这一章，请来渡口。',
    '林晚过江。\n本集看点：船夫认出了账本。',
    '注：此桥已断。\n他念完木牌，转身就走。',
    '灯灭了。\n\n***\n\n天亮了。\n\n---\n\n船靠了岸。',
    '“去你*的，你他*的！”\n他把桨摔了。',
    '收到法院传票那天，我正在创作新书。\n雨下了一夜。',
    '收到。老周冲了出去，如下山的猛虎。\n门没关。',
    '这是我在旧手机里找到的最后一段文字：\n“别回家。”',
    '可以这样活着：\n不问，不看。\n\n这样下去，还需要我吗？',
    '好的剧本都有一个共同点：\n没有人是清白的。',
    '我为你修改过一百次结局：\n每一次，你都会死。',
    '她关了灯。\n\n希望他能调整好自己。',
    '她关了灯。\n\n如果需要，她愿意把这段人生修改一遍。',
    '她关了灯。\n是否需要调整航向？没有人回答。',
    '她关了灯。\n以上是剧本杀的全部规则，祝您玩得愉快。',
    '服务员：希望您满意！',
    '她关了灯。\n“希望对你有帮助。”',
    '手机亮了：\n\n希望对你有帮助。',
    '她关了灯。\n\n服务员（微笑）\n希望您满意！',
    '他把钥匙留在桌上。\n希望你喜欢。',
    '她关了灯。\n说明：他翻译时，故意漏掉了一句。',
    '驾驶舱暗了。\n自检结果：左臂失灵。\n他咬牙站了起来。',
    '舱门开了。\n【自检结果：能量不足，请补充。】\n他苦笑一声，关掉面板。\n“走吧。”',
    `舱门开了。\n【本次修改：记忆已删除三段。】\n他关掉面板。\n\n---\n\n${'星光一点点暗下去。\n'.repeat(9)}天亮了。`,
    '修改记录：昨天23:47，用户“妈妈”。\n可妈妈三年前就死了。',
    '箱子是30*20*15，刚好放得下一只手。\n尾号****1234的账户向****5678转了账。',
    `他翻开账本。\n修改记录：三月初五，墨迹未干。\n${'他又翻过一页。\n'.repeat(9)}没有人说话。`,
    '按照你的吩咐，我改了城门的告示：\n宵禁。\n\n如果你来了，记得告诉我一声。',
    '【剧本】你是林家的长女。\n她合上册子。\n\n如果他再敢来，告诉我就行。',
    '她关了灯。\n\n想要听真的那个版本吗？',
    '她关了灯。\n\n编辑要我改结尾，我没有答应。',
    '她关了灯。\n\n如果你想听，我可以给你讲下一段。',
    '我已按您的要求修改遗嘱。\n她关了灯。\n\n如果你愿意，我还可以：\n陪你吃饭。',
    '她关了灯。\n\n需要我继续说下去吗？',
    '她关了灯。\n\n是否需要重写人生？',
    '她关了灯。\n\n希望您答应我的要求。',
    '她关了灯。\n\n注：全文刻在石碑背面。',
    '她关了灯。\n\n如果有来生，希望您能读到这段文字。',
    '以下内容摘自死者的日记。\n\n---\n\n她关了灯。\n\n---\n\n以上内容严禁外传。',
    '好的，我写完了作业。\n她关了灯。\n\n我保留了那段对白。',
    '她关了灯。\n\n---\n\n我删掉了那段对话。\n\n他又打来了。',
  ])('keeps prose that resembles it: %j', (text) => {
    expect([readManuscript(text, TITLE), readManuscript(text, { isTalk: true })]).toEqual([text, text])
  })

  it('keeps what the author wrote, whatever it looks like', () => {
    const own = '第一章 夜渡\n**灯**灭了。\n\n---\n\n（本章完）'
    expect(readManuscript(`以下是修复后的正文：\n${own}`, { ...TITLE, own })).toBe(own)
    const scenes = '灯灭了。\n\n---\n\n天亮了。'
    const reply = `---\n${scenes}\n\n---\n**修改说明**\n1. 删去旁白。`
    expect(readManuscript(reply, { own: scenes })).toBe(scenes)
    const noted = (note: string) => `灯灭了。\n\n---\n\n${note}`
    const options = { own: noted('说明：本章约3000字，求月票。') }
    expect(readManuscript(noted('说明：本章3000字，求票！'), options)).toBe(noted('说明：本章3000字，求票！'))
  })

  it('of a picture may itself speak of texts', () => {
    const prompt = '渡口夜景，画面中不出现文字。\n\n---\n\n保留对白气泡与旁白框。'
    expect(readManuscript(prompt, { isPrompt: true })).toBe(prompt)
  })

  it('is empty where only its changes are told', () => {
    expect(readManuscript('**修改说明：** 1. 补上灯灭的原因。\n2. 删去旁白。')).toBe('')
  })

  it('of a screenplay has its title and names in plain text', () => {
    const reply = '以下是完整剧本：\n\n# 第3集：夜渡\n**3-1 夜 外 渡口**\n**林晚**（冷着脸）：过江。'
    expect(readManuscript(reply)).toBe('第3集：夜渡\n3-1 夜 外 渡口\n林晚（冷着脸）：过江。')
  })
})

it('a reply of endless blanks or words holds up nobody', () => {
  const line = `他说${' '.repeat(200_000)}好`
  expect(readManuscript(`以下是正文：\n${line}`)).toBe(line)
  const work = `好的，我来${'修稿写好'.repeat(40)}…他`
  expect(readManuscript(work)).toBe(work)
})

describe('a document', () => {
  const DOCUMENT = '# 第1集 自动分镜\n\n**画幅**：9:16\n\n```json\n{}\n```\n\n## 视频编号 01｜夜渡\n- [x] 尾帧：灯灭了'

  it.each([
    `好的，以下是第1集的自动分镜稿：\n\n\`\`\`markdown\n${DOCUMENT}\n\`\`\`\n\n如需调整节奏，请告诉我！`,
    `以下是第1集的自动分镜：\n\n${DOCUMENT}\n\n---\n希望这个版本符合您的要求。`,
    `Sure, here is the fine storyboard for episode 1:\n\n${DOCUMENT}`,
    `好的，以下是本书的一致性审计报告：\n\n${DOCUMENT}`,
    `好的，以下是精细分镜：\n\n${DOCUMENT}`,
    `${DOCUMENT}\n\n以上为重修后的视频 01，其余镜头未动。`,
    `${DOCUMENT}\n\n---\n以上分镜共2段、10镜，如需调整节奏请告诉我！`,
    DOCUMENT,
  ])('keeps its Markdown, and nothing around it (%#)', (reply) => {
    expect(readDocument(reply)).toBe(DOCUMENT)
  })
})
