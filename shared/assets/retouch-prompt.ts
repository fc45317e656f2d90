const KEPT = {
  scene: { picture: '图片', traits: '画面主体、空间关系、风格质感和构图' },
  prop: { picture: '道具图片', traits: '道具身份、所处时代、世界观规则、材质工艺、磨损细节和图鉴构图' },
}

export function buildAssetRetouchPrompt(kind: keyof typeof KEPT, instruction: string): string {
  const { picture, traits } = KEPT[kind]
  const rules = [
    `请按用户的修图意见修改当前${picture}，保持${traits}前后一致，输出修改后的高清图片。`,
    '第一张图片是需要修改的主图，后续本地图片仅作为参考：只从参考图借用修图意见涉及的内容，',
    '主图中修图意见没有要求改动的部分必须保持原样。',
  ]
  return `${rules.join('')}\n\n修图意见：${instruction}`
}
