// Deck exports and incident reports.
export const routes = []
export const kinds = {}
export const actions = {}
