import { PackageWorker } from "../../../services/datastore/packages/package-worker.ts";
import type { PackageTaskInput, PackageTaskName, PackageTaskResult } from "../packages/package-tasks.ts";

/** Has a thread do what takes the longer the more files a datastore has. */
export async function runPackageTask<Name extends PackageTaskName>(
  name: Name,
  input: PackageTaskInput<Name>,
): Promise<PackageTaskResult<Name>> {
  const worker = new PackageWorker();
  try {
    return await worker.run(name, input);
  } finally {
    await worker.shutdown();
  }
}
