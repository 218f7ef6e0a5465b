/** Why the database didn't do what it was asked. */
export type FailureKind =
  /** It isn't open, or was closed meanwhile. */
  | 'closed'
  | 'damaged'
  /** Another window has it. */
  | 'elsewhere'
  | 'failed'
  /** What it would have belonged to has gone, or is something else by now. */
  | 'outdated'
  /** The device has no space left. */
  | 'full'
  /** Another window has it and doesn't answer. */
  | 'silent'
  /** The browser lacks what it takes. */
  | 'unsupported'

export interface Failure {
  kind: FailureKind
  message: string
}

/** A failure of the database whose kind tells what the user can do. */
export class StoreFailure extends Error {
  override name = 'StoreFailure'

  constructor(
    readonly kind: FailureKind,
    message: string,
  ) {
    super(message)
  }
}
