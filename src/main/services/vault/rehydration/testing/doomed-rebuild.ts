// Started by tests as a process of its own, which is killed while it rebuilds a vault. It does that itself, so that it
// never gets further on a busy machine:
//   node doomed-rebuild.ts DATA-FOLDER DATABASES-FOLDER VAULT-ID STEP
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { rehydrateVault } from "../rehydrate-vault.ts";

const [path = "", vaultsBasePath = "", id = "", step] = process.argv.slice(2);
OTelLoggerFactory.setLogLevel("error");

const places = {
  vaultsBasePath,
  vaultsDataPath: path,
  userId: "anna",
  vaultService: {
    getVault: async () => ({ id, path, name: "Mine" }),
    claimVault: async () => ({ id, path, name: "Mine" }),
  },
};
await rehydrateVault(places, id, (index, _count, _guid, stage) => {
  if (`${stage} ${index}` === step) process.kill(process.pid, "SIGKILL");
});
