// What the host answers for subjects that are not built yet: "none" or "not available", never a success.

/** There is no canvas, and so no catalogue of its image lines. */
export const projectMediaCatalogModels = () => ({ image: [] })

/** No canvas window has opened a session partition. */
export const getCanvasSession = () => undefined
