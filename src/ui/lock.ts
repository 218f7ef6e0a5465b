import { inject, provide, ref, type InjectionKey, type Ref } from 'vue'

const key: InjectionKey<Readonly<Ref<boolean>>> = Symbol('lock')

/** Whether the component lies in a locked block. */
export const useLock = (): Readonly<Ref<boolean>> => inject(key, () => ref(false), true)

export const provideLock = (locked: Readonly<Ref<boolean>>): void => provide(key, locked)
