import { spawn } from "node:child_process";
import { once } from "node:events";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { NotesVault } from "./notes-import.ts";

export interface Doom {
  readonly importId: string;
  /** Absent for a first import. */
  readonly datastoreId?: string;
  /** A fault point, the begin of an SQL statement, or how many milliseconds after it began to change the vault. */
  readonly killAt: string | number;
}

/** Has a process of its own import into the vault and be killed, unless it is quicker. */
export async function runDoomedImport(
  { folder }: NotesVault,
  { importId, datastoreId = "", killAt }: Doom,
): Promise<void> {
  const label = typeof killAt === "string" ? [killAt] : [];
  const script = join(import.meta.dirname, "doomed-import.ts");
  const child = spawn(process.execPath, [script, folder, importId, datastoreId, ...label], {
    stdio: ["ignore", "pipe", "inherit"],
    env: { ...process.env, NODE_COMPILE_CACHE: join(tmpdir(), "node-compile-cache") },
  });
  const exit = once(child, "exit");
  let output = "";
  child.stdout.on("data", (text) => {
    if (output === "" && typeof killAt === "number")
      void setTimeout(killAt).then(() => child.kill("SIGKILL"));
    output += text;
  });
  const [code, signal] = await exit;
  if (signal === "SIGKILL" || (typeof killAt === "number" && output.includes("done"))) return;
  throw new Error(`The import never came to ${killAt}, and ended with ${code}`);
}
