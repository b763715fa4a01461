import { Piscina } from "piscina";
import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import type { VaultFileState } from "./examine-vault-file.ts";

/** Reads the whole file of a vault's database, which takes seconds with a large one. */
export async function examineInThread(path: string): Promise<VaultFileState> {
  const filename = locateWorkerScript("vault-check-worker.ts");
  const thread = new Piscina<string, VaultFileState>({ filename, minThreads: 0, maxThreads: 1 });
  try {
    return await thread.run(path);
  } finally {
    await thread.destroy();
  }
}
