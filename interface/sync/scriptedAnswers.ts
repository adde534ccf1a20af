import type { Send } from '@/native/requests'

/** What a library or a server answers in a test, by the type of the request. */
export type Answers = Record<string, unknown>
export type Asked = { type: string } & Record<string, any>

const answerTo = (answer: unknown, request: Asked) => (typeof answer === 'function' ? answer(request) : answer)

/** Answers requests; one that the test doesn't know fails. */
export const answering =
  (answers: Answers, note: (request: Asked) => void): Send =>
  async (request) => {
    note(request)
    if (!(request.type in answers)) throw new Error(`Unexpected ${request.type}`)
    return answerTo(answers[request.type], request) as never
  }

/** One answer after another; the last one for good. */
export const inTurn =
  (...answers: unknown[]) =>
  (request: Asked) =>
    answerTo(answers.length > 1 ? answers.shift() : answers[0], request)

export const failure = (code: string) => () => Promise.reject({ code, message: code })
