import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Puts a program into the folder that speaks as Codex does. */
export function installCodex(folder: string): string {
  const path = join(folder, "codex");
  const program = join(import.meta.dirname, "codex-program.ts");
  writeFileSync(path, `#!/bin/sh\nexec "${process.execPath}" "${program}" "$@"\n`);
  chmodSync(path, 0o755);
  return path;
}
