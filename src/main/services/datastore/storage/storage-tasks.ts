import type { MeasuredTask } from "./measure-files.ts";

const load = () => import("./measure-files.ts");

/** What a thread finds out about the space that a vault takes, and before some of it is freed. */
export const STORAGE_TASKS = {
  measureDatabases: async (vaultDbPath: string) => (await load()).measureDatabases(vaultDbPath),
  measureFolder: async (folder: string) => (await load()).measureFolder(folder),
  measureDatastore: async (task: MeasuredTask) => (await load()).measureDatastore(task),
  async examineVaultFile(vaultDbPath: string) {
    const { examineVaultFile } = await import("../../../database/vault/examine-vault-file.ts");
    return examineVaultFile(vaultDbPath);
  },
};
