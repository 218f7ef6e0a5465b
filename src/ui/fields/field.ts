import { computed } from 'vue'
import { useLock } from '../lock'

/** What every field takes. */
export interface FieldProps {
  label: string
  /** What is wrong with the value, said under the field. */
  error?: string | null
  hint?: string
  disabled?: boolean
}

/** The look and the state that all fields share. */
export function useField(props: FieldProps) {
  const locked = useLock()
  const off = computed(() => !!props.disabled || locked.value)
  const look = computed(() => ({
    label: props.label,
    hint: props.hint,
    error: !!props.error,
    errorMessage: props.error ?? undefined,
    disable: off.value,
    outlined: true,
    stackLabel: true,
    hideBottomSpace: true,
    noErrorIcon: true,
  }))
  return { off, look }
}
