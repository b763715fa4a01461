/** Ends the application in a way of its own, once everything has stopped. */
export interface QuitIntent {
  /** What for, for example "install-update". */
  readonly kind: string;
  resume(): void;
}

let held: QuitIntent | undefined;

export function setQuitIntent(intent: QuitIntent): void {
  held = intent;
}

export function clearQuitIntent(): void {
  held = undefined;
}

/** Takes the intent: it is resumed only once, even when a quit is resumed twice. */
export function getQuitIntent(): QuitIntent | undefined {
  const intent = held;
  held = undefined;
  return intent;
}
