// Started by tests as a process of its own, like a run of the application on this machine's real keyring:
//   node secret-process.ts FOLDER store SECRET          succeeds when the secret was stored
//   node secret-process.ts FOLDER read SECRET           succeeds when just this secret is read
//   node secret-process.ts FOLDER read SECRET consent   the same after the user agreed to do without a keyring
import { join } from "node:path";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { initializeDatabaseInfrastructure } from "../../../database/initialize-database-infrastructure.ts";
import { bindSecretServices } from "./bind-secret-services.ts";

const [folder = "", task, secret = "", consent] = process.argv.slice(2);

// Only the application's entry may import this, and here we stand in for it.
const { KeyringStorage } = await import("../../../../shell/secure-storage/keyring-storage.ts");
const infrastructure = initializeDatabaseInfrastructure({ appDataPath: folder });
const keyring = new KeyringStorage(() => join(folder, "secure-storage.key"));
const secrets = bindSecretServices(infrastructure, keyring).resolve(ServiceTokens.SecretStore);

if (consent) await secrets.prepareForUserInitiatedAccess({ acceptPlaintextFallback: true });
if (task === "store") await secrets.saveSecret("api-token:openai", secret);
if (task === "read" && (await secrets.fetchSecret("api-token:openai")) !== secret) process.exitCode = 1;
await infrastructure.connectionManager.closeAllConnections();
