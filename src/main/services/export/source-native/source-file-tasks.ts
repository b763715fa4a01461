import type { CopiesTask } from "../../datastore/retention/run-retention-task.ts";

/** What a thread does to give sources back. */
export const SOURCE_FILE_TASKS = {
  async findSourceFiles(task: CopiesTask) {
    const { withVault } = await import("../../datastore/retention/run-retention-task.ts");
    const { findSourceFiles } = await import("./find-source-files.ts");
    return withVault(task, findSourceFiles);
  },
};
