export interface Request {
  method: string
  path: string
  headers: Record<string, string>
  body: any
}
export interface Answer {
  status?: number
  headers?: Record<string, string>
  /** JSON, or a text sent as it is. */
  body?: unknown
}
export type Route = (request: Request) => Answer | Promise<Answer>

export function startServer(routes?: Record<string, Route>): Promise<{
  origin: string
  certificates: string
  requests: Request[]
  routes: Record<string, Route>
  close(): void
}>
