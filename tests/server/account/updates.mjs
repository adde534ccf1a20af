// The update server.
export const routes = []
export const kinds = {}
export const actions = {}
