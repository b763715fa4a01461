// Started by tests as a process of its own, which is killed while it rebuilds a vault:
//   node doomed-rebuild.ts DATA-FOLDER DATABASES-FOLDER VAULT-ID
// It tells each step that it comes to.
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { rehydrateVault } from "../rehydrate-vault.ts";

const [path = "", vaultsBasePath = "", id = ""] = process.argv.slice(2);
OTelLoggerFactory.setLogLevel("error");

const places = {
  ...{ vaultsBasePath, vaultsDataPath: path, userId: "anna" },
  vaultService: {
    getVault: async () => ({ id, path, name: "Mine" }),
    claimVault: async () => ({ id, path, name: "Mine" }),
  },
};
await rehydrateVault(places, id, (index, _count, _guid, stage) =>
  process.stdout.write(`${stage} ${index}\n`),
);
process.stdout.write("done\n");
