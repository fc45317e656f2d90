const LOOPBACK = ['127.0.0.1', 'localhost', '[::1]']

/** Whether the page comes from a studio on the author's own machine, which he starts and ends himself. */
export const isServedHere = (): boolean => LOOPBACK.includes(globalThis.location?.hostname)

export const STUDIO_STOPPED = '砚舟写作已停止运行，请重新启动它（npm run web 或 npm start）'
