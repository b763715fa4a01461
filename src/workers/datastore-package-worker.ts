import { forwardLogs } from "../main/core/workers/forward-logs.ts";
import { returningMemory } from "../main/core/workers/returning-memory.ts";
import {
  PACKAGE_TASKS,
  type PackageTaskInput,
  type PackageTaskName,
  type PackageTaskResult,
} from "../main/features/import-v2/packages/package-tasks.ts";

export interface PackageTask {
  readonly name: PackageTaskName;
  readonly input: PackageTaskInput<PackageTaskName>;
}

/** An error would lose its class and its fields on the way to the main part. */
export interface PackageTaskFailure {
  readonly message: string;
  readonly fields: Readonly<Record<string, unknown>>;
}

export type PackageTaskAnswer =
  { readonly result: PackageTaskResult<PackageTaskName> } | { readonly failure: PackageTaskFailure };

forwardLogs("kestrune.worker.datastore-package");

export default returningMemory(datastorePackageWorker);

/** Keeps the folder of a datastore in order. */
async function datastorePackageWorker({ name, input }: PackageTask): Promise<PackageTaskAnswer> {
  try {
    const work = PACKAGE_TASKS[name] as (input: unknown) => Promise<PackageTaskResult<PackageTaskName>>;
    return { result: await work(input) };
  } catch (error) {
    if (!(error instanceof Error)) throw error;
    return { failure: { message: error.message, fields: { ...error } } };
  }
}
