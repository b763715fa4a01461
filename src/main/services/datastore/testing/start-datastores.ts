import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import { openTestVault } from "../../testing/open-test-vault.ts";
import { startSubsystem } from "../../testing/start-subsystem.ts";
import { DatastoreSubsystem } from "../datastore-subsystem.ts";

export const VAULT = "vault-1a";

/** Starts the datastores of a user with one vault. */
export async function startDatastores() {
  const { services, vault } = await openTestVault(VAULT);
  const actions = new ActionRegistry();
  const refreshedManifests: string[] = [];
  const started = await startSubsystem((eventBus) => new DatastoreSubsystem(eventBus), {
    ...services,
    FileSystemInfra: { vaultService: {} },
    ActionRegistry: actions,
    SchedulerSubsystem: { getTasksByKind: () => [] },
    VaultSubsystem: { refreshVaultManifest: async (vaultId) => void refreshedManifests.push(vaultId) },
  });
  const { eventBus, events, subsystem } = started;
  const ask = (channel: string, request: object) => started.ask(channel, { vaultId: VAULT, ...request });
  /** Datastores come from the datasource "mail" unless told otherwise. */
  const mail = addRow(vault, "datasource", { name: "mail" });
  const add = (name: string, values: object = {}) =>
    addRow(vault, "datastore", {
      name,
      guid: name.toLowerCase(),
      status: "active",
      datasource: mail,
      ...values,
    });
  return {
    actions,
    add,
    ask,
    eventBus,
    events,
    mail,
    refreshedManifests,
    service: subsystem.service,
    subsystem,
    vault,
  };
}
