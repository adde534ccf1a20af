// Learning: definitions, study runs, tests and reviews of a workspace.
export const routes = []
export const kinds = {}
export const actions = {}
export const hooks = {}
