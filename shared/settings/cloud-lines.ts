// The ids under which settings name the cloud's writing, image and video lines.

export const CLOUD_PROVIDER = 'duskmere-cloud'
export const CLOUD_PROFILE_ID = 'duskmere-cloud-default'
export const CLOUD_PROFILE_NAME = '云端线路'

/** The model that every profile had before models could be chosen. */
export const LEGACY_FIXED_CLOUD_MODEL = 'openai-compatible:cloud-default::gpt-5.4'
export const CLOUD_DEFAULT_MODEL = LEGACY_FIXED_CLOUD_MODEL

export const CLOUD_IMAGE_PROVIDER = 'duskmere-cloud-image'
export const CLOUD_IMAGE_MODEL = 'tansy-image-v2'
/** What it is called while the account's lines have not been read. */
export const CLOUD_IMAGE_LINE_NAME = 'GPT 作图专线 V2'

export const CLOUD_VIDEO_PROVIDER = 'duskmere-cloud-video'
export const CLOUD_VIDEO_MODEL = 'qwen3.6-plus'
