/**
 * Data that each desk has for itself. A desk is the server as one developer or one test sees it. `const labels = deskState(exampleLabels)`
 * declares such data. `labels()` returns it for the desk of the current request, and creates it from the examples on the first call.
 * One global variable for the current desk is enough, because handlers are synchronous.
 */

type FeatureStates = Map<unknown, unknown>

export const createFeatureStates = (): FeatureStates => new Map()

let currentStates = createFeatureStates()
let getNow = () => new Date()

export function selectFeatureStates(shelf: FeatureStates, now: () => Date): void {
  currentStates = shelf
  getNow = now
}

export function deskState<T>(createInitialState: (now: Date) => T): () => T {
  return () => {
    if (!currentStates.has(createInitialState)) currentStates.set(createInitialState, createInitialState(getNow()))
    return currentStates.get(createInitialState) as T
  }
}
