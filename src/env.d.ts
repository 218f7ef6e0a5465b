/// <reference types="vite/client" />

declare const __VERSION__: string
declare const __DEBUG__: boolean

/**
 * Lets TypeScript accept imports of `.vue` files, each typed as a general component.
 */
declare module '*.vue' {
  import type { DefineComponent } from 'vue'
  const component: DefineComponent<object, object, unknown>
  export default component
}
