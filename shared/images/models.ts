const MW_LINE = /(?:^|[:/])mw(?:[-_]\w+)*(?:::|\/)/i

/** The model that the provider runs: the id without its line and provider prefixes, in lower case. */
export function upstreamBaseModel(model = ''): string {
  return model
    .trim()
    .toLowerCase()
    .replace(/^.*(?:::|\/)/, '')
}

export const isMwImageModel = (model = '') => MW_LINE.test(model)

/** These answer four candidates, and take short prompts without a negative one. */
export function isMwMidjourneyImageModel(model = ''): boolean {
  return isMwImageModel(model) && /^(?:midjourney|mj)/.test(upstreamBaseModel(model))
}

/** Of the canvas's lines. The value is a provider, "::" and the model. */
export const MANAGED_SEEDANCE_MIAOWUAI_MODEL_PREFIX = 'desktop-line:miaowuai::'

export function isMiaowuaiMidjourneyModel(value: string): boolean {
  if (!value.startsWith(MANAGED_SEEDANCE_MIAOWUAI_MODEL_PREFIX)) return false
  const model = value.slice(MANAGED_SEEDANCE_MIAOWUAI_MODEL_PREFIX.length).toLowerCase()
  return /^midjourney(?:$|[-_/])/.test(model)
}
