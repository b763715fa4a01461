import { choosePackage } from "./choose-package.ts";
import { completeVaultDatabase } from "./complete-vault-database.ts";
import {
  activateDatastore,
  createNewDatabase,
  describeSources,
  finishNewDatabase,
} from "./new-vault-rows.ts";
import { planRebuild } from "./plan-rebuild.ts";
import { takeOverFromOldDatabase } from "./take-over-from-old-database.ts";

/** What a rebuild does to databases, each in its thread: all of it waits for the disk, and most grows with the vault. */
export const REBUILD_STEPS = {
  planRebuild,
  createNewDatabase,
  choosePackage,
  activateDatastore,
  completeVaultDatabase,
  describeSources,
  takeOverFromOldDatabase,
  finishNewDatabase,
};

export type RebuildStep = keyof typeof REBUILD_STEPS;
export type RebuildStepInput<Step extends RebuildStep> = Parameters<(typeof REBUILD_STEPS)[Step]>[0];
export type RebuildStepResult<Step extends RebuildStep> = Awaited<ReturnType<(typeof REBUILD_STEPS)[Step]>>;
