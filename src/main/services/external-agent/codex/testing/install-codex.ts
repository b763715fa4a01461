import { writeFileSync } from "node:fs";
import { join } from "node:path";

/** What the program says in a turn, and what it does. It tells the answers to what it asks. */
export type CodexStep =
  | readonly ["tell" | "ask", method: string, params?: unknown]
  | readonly ["write", line: string]
  | readonly ["exit", code: number]
  | readonly ["describe yourself" | "start a child and stay" | "write without an end" | "close the output"];

/** Answers the path of a program that speaks as Codex does. */
export function installCodex(folder: string): string {
  const path = join(folder, "codex");
  const program = join(import.meta.dirname, "codex-program.ts");
  writeFileSync(path, `#!/bin/sh\nexec "${process.execPath}" "${program}" "$@"\n`, { mode: 0o755 });
  return path;
}
