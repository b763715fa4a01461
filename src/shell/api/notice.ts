/** Follows one kind of notice until the returned function is called. Listeners run synchronously, in order. */
export type Subscribe<Notices> = <Name extends keyof Notices>(
  name: Name,
  listener: (notice: Notices[Name]) => void,
) => () => void;

/** A notice whose listeners may stop what it announces. */
export interface Cancellable {
  readonly cancelled: boolean;
  cancel(): void;
}
