/** What of a step is done, such as whose signature is there. */
export interface Mark {
  label: string
  isDone: boolean
  isMissing?: boolean
}

export interface MarkedStep {
  label: string
  icon: string
  marks: readonly Mark[]
  disabled?: boolean
  go: () => void
}
