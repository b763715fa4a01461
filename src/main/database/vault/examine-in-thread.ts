import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../core/workers/thread-pool.ts";
import type { VaultFileState } from "./examine-vault-file.ts";

/** Reads the whole file of a vault's database, which takes seconds with a large one. */
export async function examineInThread(path: string): Promise<VaultFileState> {
  const filename = locateWorkerScript("vault-check-worker.ts");
  const thread = new ThreadPool<string, VaultFileState>({ filename });
  try {
    return await thread.run(path);
  } finally {
    await thread.destroy();
  }
}
