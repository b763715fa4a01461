import type { Shell } from "../../../shell/api/shell.ts";

const NOT_PROVIDED =
  'The desktop shell has not been provided yet. A test in which no window takes part sets TEST_HARNESS to "true" ' +
  "before it starts a subsystem; any other calls providePlatformShell.";

let current: Shell | undefined;

/** The entry provides the desktop shell once, before any service is made; tests provide one of their own. */
export function providePlatformShell(shell: Shell | undefined): void {
  current = shell;
}

export function getPlatformShell(): Shell {
  if (!current) throw new Error(NOT_PROVIDED);
  return current;
}
