import type { Shell } from "../../../shell/api/shell.ts";

let current: Shell | undefined;

/** The entry provides the desktop shell once, before any service is made; tests provide one of their own. */
export function providePlatformShell(shell: Shell | undefined): void {
  current = shell;
}

export function getPlatformShell(): Shell {
  if (!current) throw new Error("The desktop shell has not been provided yet.");
  return current;
}
