/** A path of this application to return to. Anything that could lead out of it, or back into the session, is refused. */
export const returnPath = (path: string | undefined) =>
  path && /^\/(?!\/)[^\\]*$/.test(path) && !path.startsWith('/review/session') ? path : '/library'
