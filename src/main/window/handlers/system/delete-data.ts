import { access } from "node:fs/promises";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { getCommonUserPath } from "../../../core/platform/common-user-path.ts";
import { unlinkWithRetry } from "../../../core/platform/delete-with-retry.ts";
import { getPlatformShell } from "../../../core/platform/platform-shell.ts";
import { discardFolder, refuseLinkedFolder } from "../../user-data/discarded-data.ts";

/** Everything that the application keeps, or its main database of old. */
export type DeletionType = "all" | "kestrune.db";

/** Afterwards the application can only quit. */
export async function deleteData(type: DeletionType): Promise<void> {
  switch (type) {
    case "all": {
      const folder = getCommonUserPath("config");
      process.stdout.write(`Deleting all data:\n${folder}\n`);
      await refuseLinkedFolder(folder);
      await stopEverything();
      // If we are killed from here on, the next start deletes the rest.
      getPlatformShell().application.forgetPages();
      await discardFolder(folder);
      return confirmGone(folder);
    }
    case "kestrune.db": {
      const file = getCommonUserPath("kestrune.db");
      process.stdout.write(`Deleting the main SQLite database:\n${file}\n`);
      await unlinkWithRetry(file);
      return confirmGone(file);
    }
    default:
      throw new Error("Invalid Deletion type");
  }
}

// Whatever still runs would write its files anew.
async function stopEverything(): Promise<void> {
  const container = DIContainer.getInstance();
  if (container.hasBinding(ServiceTokens.RuntimeShutdownBarrier)) {
    await container.resolve(ServiceTokens.RuntimeShutdownBarrier).run("delete-all-data");
  }
  // Windows deletes no open file.
  if (process.platform === "win32") await OTelLoggerFactory.getInstance().cleanup();
}

async function confirmGone(path: string): Promise<void> {
  const isThere = await access(path).then(
    () => true,
    () => false,
  );
  if (isThere) throw new Error(`Still there after its deletion: ${path}`);
}
