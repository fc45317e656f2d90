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
