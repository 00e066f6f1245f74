import { reactive, shallowRef } from 'vue'

/**
 * The base class for objects with the state and logic of a screen. The constructor returns a reactive proxy of the object. In subclasses,
 * `this` is that proxy everywhere, even in field initialisers and arrow functions.
 */
export abstract class ReactiveObject {
  constructor() {
    // biome-ignore lint/correctness/noConstructorReturn: subclasses need the proxy as `this`
    return reactive(this) as this
  }
}

/**
 * Makes a field of a `ReactiveObject` shallowly reactive: the screen updates when the field gets a new value, but not when something inside
 * the value changes. Use this for long lists, and assign a new list instead of changing the old one or its elements.
 */
export const shallowField = <T>(value: T): T => shallowRef(value) as T
