import { DatabaseAPI } from "../../database/database-api.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { appContext, userContext } from "../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../database/vault/initialize-vault-database.ts";

/** The empty vault of a user, gone after the test, and the `services` by which `openUserVault` finds it. */
export async function openTestVault(vaultId: string) {
  const dbInfra = tempInfrastructure({}, vaultId);
  const api = new DatabaseAPI(appContext(), dbInfra);
  await initializeVaultDatabase(api, vaultId);
  const user = userContext(vaultId);
  const contextService = { getActiveUserContext: async () => user };
  return {
    contextService,
    dbInfra,
    services: { ContextInfra: { contextService }, DatabaseInfra: dbInfra },
    user,
    vault: api.vault(vaultId),
  };
}
