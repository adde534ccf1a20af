// What devices send of their work: each operation takes effect once, and its receipt is kept.
//
// A function of `kinds` gets a Push and returns what its receipt says beside operation, fingerprint, kind and id:
//
//   { status: 'applied', revision, …extras }
//   { status: 'conflict', code }          the newest version's number and time are added here
//   { status: 'rejected', code, fields }
//   { status: 'blocked', code }           not kept: judged anew next time
//
// or throws a Refusal, for what is no receipt. Identity, generation, rights and access are checked before.

/**
 * @typedef {object} Push
 * @property {import('./service.mjs').Service} service
 * @property {import('./workspace.mjs').Workspace} workspace
 * @property {any} user
 * @property {any} session  null for edits the tests make (`server.do.change`)
 * @property {{action: string, baseRevision: number | null, id: string, kind: string, operationId: string, payload: any}} envelope
 */
export const applied = (revision, extras = {}) => ({ status: 'applied', revision, ...extras })
export const conflict = (code) => ({ status: 'conflict', code })
export const rejected = (code, fields) => ({ status: 'rejected', code, ...(fields && { fields }) })
