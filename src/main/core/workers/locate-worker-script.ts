import { join } from "node:path";

const APPLICATION_FOLDER = join(import.meta.dirname, "../../../..");

/** The script of a worker as it stands in `src/workers`, or as it was built when the application itself was. */
export function locateWorkerScript(name: string, applicationFolder = APPLICATION_FOLDER): string {
  return import.meta.env?.PROD
    ? join(applicationFolder, "dist/workers", name.replace(/\.ts$/, ".js"))
    : join(applicationFolder, "src/workers", name);
}
