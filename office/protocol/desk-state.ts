/**
 * Data that exists separately on each desk. A desk is a copy of the server's data for one developer or one test. `const labels =
 * defineDeskState(createExampleLabels)` declares such data. `labels()` returns it for the desk of the current request, and creates it on
 * the first call. The current desk can be a global variable, because handlers are synchronous.
 */

type FeatureStates = Map<unknown, unknown>

export const createFeatureStates = (): FeatureStates => new Map()

let currentStates = createFeatureStates()
let getNow = () => new Date()

export function selectFeatureStates(states: FeatureStates, now: () => Date): void {
  currentStates = states
  getNow = now
}

export function defineDeskState<T>(createInitialState: (now: Date) => T): () => T {
  return () => {
    if (!currentStates.has(createInitialState)) currentStates.set(createInitialState, createInitialState(getNow()))
    return currentStates.get(createInitialState) as T
  }
}
