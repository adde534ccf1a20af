// Programs.
export const routes = []
export const kinds = {}
export const actions = {}
