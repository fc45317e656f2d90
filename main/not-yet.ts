// What the host answers for subjects that are not built yet: "none" or "not available", never a success.

/** There is no canvas, and so no catalogue of its image lines. */
export const projectMediaCatalogModels = () => ({ image: [] })

/** No canvas window has opened a session partition. */
export const getCanvasSession = () => undefined

/** The listing site's login window serves the collector, which is still to come. */
export const openIpMonitorLogin = (_siteOrigin: string): Promise<boolean> =>
  Promise.reject(new Error('红果原站登录尚未提供，云端日报无需登录'))
