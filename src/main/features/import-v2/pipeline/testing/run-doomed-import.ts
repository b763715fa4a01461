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
  /** Counted from when it begins to change the vault. */
  readonly killAfterMs: number;
}

/** Has a process of its own import into the vault and be killed, unless it is quicker. */
export async function runDoomedImport(
  { folder }: NotesVault,
  { importId, datastoreId = "", killAfterMs }: Doom,
): Promise<void> {
  const script = join(import.meta.dirname, "doomed-import.ts");
  const child = spawn(process.execPath, [script, folder, importId, datastoreId], {
    stdio: ["ignore", "pipe", "inherit"],
    env: { ...process.env, NODE_COMPILE_CACHE: join(tmpdir(), "node-compile-cache") },
  });
  const exit = once(child, "exit");
  let output = "";
  child.stdout.on("data", (text) => {
    if (output === "") void setTimeout(killAfterMs).then(() => child.kill("SIGKILL"));
    output += text;
  });
  const [code, signal] = await exit;
  if (signal !== "SIGKILL" && !output.includes("done")) throw new Error(`The import ended with ${code}`);
}
