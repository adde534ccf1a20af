// What a benchmark file exports: `export default async (): Promise<Figure[]>`.
export interface Figure {
  name: string
  value: number
  /** The most that `value` may be. */
  aim: number
  /** What was measured, for the reader. */
  note?: string
}

export const median = (values: number[]) => [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)]!
