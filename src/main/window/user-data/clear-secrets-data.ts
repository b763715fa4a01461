/*
 * Deletes the database of secrets in a fixed order: the service that uses it is shut down, then
 * the connection is closed, then the files go.
 */
import type { ClearCategoryResult } from "../../../../shared/channels/system.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { closeOwnDatabase, deleteOwnDatabase } from "./application-databases.ts";
import { clearWithDetails } from "./clearing-details.ts";
import { shutDownIfBound } from "./shut-down-if-bound.ts";

const DATABASE = "secrets.db";
const SERVICE = { token: ServiceTokens.SecretStore, name: "SecretStore", key: "secretStore" };

export function clearSecretsData(): Promise<ClearCategoryResult> {
  return clearWithDetails("secrets data", async (details) => {
    await shutDownIfBound(SERVICE, details, (secrets) => secrets.cleanup());
    await closeOwnDatabase(DATABASE, details);
    // The last argument begins the names in the details, such as `secretsDbDeleteError`, from
    // which the returned error is taken.
    const error = await deleteOwnDatabase(DATABASE, details, "secretsDb");
    return error === undefined ? { success: true } : { success: false, error };
  });
}
