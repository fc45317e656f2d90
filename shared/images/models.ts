const MW_LINE = /(?:^|[:/])mw(?:[-_]\w+)*(?:::|\/)/i

/** The model that the provider runs: the id without its line and provider prefixes, in lower case. */
export function upstreamBaseModel(model = ''): string {
  return model
    .trim()
    .toLowerCase()
    .replace(/^.*(?:::|\/)/, '')
}

const isMwImageModel = (model = '') => MW_LINE.test(model)

/** These answer four candidates, and take short prompts without a negative one. */
export function isMwMidjourneyImageModel(model = ''): boolean {
  return isMwImageModel(model) && /^(?:midjourney|mj)/.test(upstreamBaseModel(model))
}

/** These draw in 2K, whatever they are asked for. */
export const hasOneResolution = (model = ''): boolean =>
  isMwImageModel(model) && upstreamBaseModel(model).startsWith('gpt-image-2.5')

/** These take their sizes in pixels. */
export const GPT_PIXEL_SIZE_MODELS = ['gpt-image-2-vip', 'gpt-image-2.5-flare', 'gpt-image-2.5-sunburst']

// What follows reads the canvas's keys of models: a provider, "::" and the model.

export function isGptPixelSizeModel(value: string): boolean {
  return GPT_PIXEL_SIZE_MODELS.includes(value.toLowerCase().split('::').at(-1)!)
}

export const isImage968Model = (value: string) => /^desktop-line:image968::/i.test(value)
export const isMiaowuaiModel = (value: string) => /^desktop-line:miaowuai::/i.test(value)
export const isMiaowuaiMidjourneyModel = (value: string) => /^desktop-line:miaowuai::midjourney(?:$|[-_/])/i.test(value)

/** The other lines draw each ratio in a size of their own. */
export const takesImageResolution = (value: string): boolean =>
  !hasOneResolution(value) && (isGptPixelSizeModel(value) || isImage968Model(value) || isMiaowuaiModel(value))
