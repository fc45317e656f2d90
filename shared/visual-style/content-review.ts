export const IMAGE_CONTENT_REVIEW_RULE =
  '【内容审查要求】画面不出现现实中的涉政、警务与政府部门元素：国旗、国徽、党徽、警徽、机关牌匾、政治标语、真实机构名称、现役制服与警车涂装一律避开；' +
  '不出现五角星、肩章、臂章，也不出现真实人民币的图案、人像与面额版式。' +
  '剧情需要这类身份或场所时改用架空设计：制服保留职业感，换成虚构的配色与简洁的几何标识；确需文字时写“治安”等中性字样；钱币画成虚构货币。' +
  '本要求只替换上述元素，主体身份、版式、构图与画风保持不变。'

/** The prompt as it is sent. One that was reviewed before gains nothing. */
export function applyImageContentReview(prompt: string, enabled: boolean): string {
  if (!enabled || prompt.includes(IMAGE_CONTENT_REVIEW_RULE)) return prompt
  return `${prompt.trimEnd()}\n\n${IMAGE_CONTENT_REVIEW_RULE}`
}
