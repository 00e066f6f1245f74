import { reactive, shallowRef } from 'vue'

/**
 * The base class for the state and logic of a screen. The constructor returns a reactive proxy, and the fields, methods and arrow
 * functions of subclasses all get that proxy as `this`.
 */
export abstract class ReactiveObject {
  constructor() {
    // biome-ignore lint/correctness/noConstructorReturn: see above
    return reactive(this) as this
  }
}

/**
 * Makes a field of such an object shallowly reactive: assigning the field updates the screen, changing something inside its value doesn't.
 * Use it for long lists, and assign a new list instead of changing the old one or its elements.
 */
export const shallowField = <T>(value: T): T => shallowRef(value) as T
