/*
 * Builds the folders and database access that bootstrap tests work on, in a temporary folder of
 * their own.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../../database/testing/test-contexts.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";

/** A new user-data folder, with database access as the application has it. */
export function tempUserData(): { folder: string; api: DatabaseAPI } {
  const folder = tempFolder();
  // Callers get the root folder, while the databases live in config/database below it. Code under
  // test that is given the root must arrive at the same place.
  const appDataPath = join(folder, "config/database");
  mkdirSync(appDataPath, { recursive: true });
  const database = tempInfrastructure({ appDataPath, vaultsBasePath: join(folder, "config/vaults") });
  return { folder, api: new DatabaseAPI(appContext(), database) };
}
