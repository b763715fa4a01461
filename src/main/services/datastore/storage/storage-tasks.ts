import type { MeasuredTask } from "./measure-files.ts";

const load = () => import("./measure-files.ts");

/** What a thread finds out about the space that a vault takes. */
export const STORAGE_TASKS = {
  measureDatabases: async (vaultDbPath: string) => (await load()).measureDatabases(vaultDbPath),
  measureFolder: async (folder: string) => (await load()).measureFolder(folder),
  measureDatastore: async (task: MeasuredTask) => (await load()).measureDatastore(task),
};
