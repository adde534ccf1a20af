import type { ProcessStep } from './ProcessProgressModal.vue'

/** How a step stands when the work has come to `position`, or has failed there. */
export const stepState = (step: number, position: number, failed: boolean): ProcessStep['state'] =>
  step < position ? 'done' : step > position ? 'pending' : failed ? 'error' : 'active'
