// What the host answers for subjects that are not built yet: "none" or "not available", never a success.

/** The author's own Jimeng account cannot be used yet. */
export const getJimengLocalGatewayHandler = () => undefined
