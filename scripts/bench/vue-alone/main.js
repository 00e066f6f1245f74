import { createApp, h, ref } from 'vue'

createApp({
  setup() {
    const taps = ref(0)
    return () => h('button', { onClick: () => taps.value++ }, `Taps: ${taps.value}`)
  },
}).mount('#app')
