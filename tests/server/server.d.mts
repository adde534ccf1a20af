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

/** Members: account/faults.mjs. */
export interface Fault {
  match: string
  skip?: number
  times?: number
  delay?: number
  late?: number
  drop?: 'before' | 'after'
  answer?: Answer
  receipt?: { status: string; code?: string }
  cut?: number
}

export interface Server {
  origin: string
  /** The file with its authority's certificate. */
  certificates: string
  requests: Request[]
  routes: Record<string, Route>
  faults: Fault[]
  /** What tests may do to it; each is in the `actions` of a file in account/. */
  do: Record<string, (...args: any[]) => any>
  close(): void
}

export function startServer(routes?: Record<string, Route>, options?: { port?: number }): Promise<Server>
