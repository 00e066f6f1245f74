import { reactive, shallowRef } from 'vue'

/**
 * A screen's data and operations. The object is reactive from its first field on: what the constructor hands back is
 * what every field, method and arrow function of it sees as `this`.
 */
export abstract class Behaviour {
  constructor() {
    // biome-ignore lint/correctness/noConstructorReturn: see above
    return reactive(this) as this
  }
}

/**
 * A field of a behaviour that is watched as a whole: assigning it redraws, changing something inside it does not.
 * Long lists belong here, with elements that are replaced and never changed.
 */
export const shallow = <T>(value: T): T => shallowRef(value) as T
