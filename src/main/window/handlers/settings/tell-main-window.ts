import type { NamedLogger } from "../../../core/logging/named-logger.ts";

/** What the window misses while it is closed, it reads when it opens. */
export function tellMainWindow(
  { message, during }: { readonly message: string; readonly during: string },
  payload: unknown,
  logger: NamedLogger,
): void {
  const window = globalThis.mainWindowGlobal;
  if (window && !window.isDestroyed() && !window.page.isDestroyed()) window.page.send(message, payload);
  else logger.warn(`mainWindowGlobal not available during ${during}, skipping ${message} broadcast`);
}
