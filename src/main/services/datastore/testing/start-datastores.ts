import { onTestFinished } from "vitest";
import type { Shell } from "../../../../shell/api/shell.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import type { ServiceToken } from "../../../core/container/service-token.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../../core/platform/platform-shell.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext, userContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { FakeRequestHub } from "../../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import { DatastoreSubsystem } from "../datastore-subsystem.ts";

export const VAULT = "vault-1a";

/** Starts the datastores of a user with one vault. */
export async function startDatastores() {
  const infrastructure = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), infrastructure);
  await initializeVaultDatabase(api, VAULT);
  const vault = api.vault(VAULT);
  const actions = new ActionRegistry();
  const refreshedManifests: string[] = [];
  bind(ServiceTokens.FileSystemInfra, { vaultService: {} });
  bind(ServiceTokens.ContextInfra, {
    contextService: { getActiveUserContext: async () => userContext(VAULT) },
  });
  bind(ServiceTokens.DatabaseInfra, infrastructure);
  bind(ServiceTokens.ActionRegistry, actions);
  bind(ServiceTokens.SchedulerSubsystem, { getTasksByKind: () => [] });
  bind(ServiceTokens.VaultSubsystem, {
    refreshVaultManifest: async (vaultId: string) => void refreshedManifests.push(vaultId),
  });

  const requests = new FakeRequestHub();
  providePlatformShell({ requests } as unknown as Shell);
  const eventBus = new CentralEventBus();
  const subsystem = new DatastoreSubsystem(eventBus);
  await subsystem.initialize();
  const events: [type: string, data: Record<string, unknown>][] = [];
  eventBus.subscribe(({ type, data }) => {
    if (/^data(store|grid)\b/.test(type)) events.push([type, data as Record<string, unknown>]);
  });
  onTestFinished(async () => {
    await subsystem.shutdown();
    providePlatformShell(undefined);
    DIContainer.getInstance().reset();
  });

  /** The answer's data, or the message of its failure. */
  const ask = async (channel: string, request: object) => {
    const answer = await requests.invoke(channel, { vaultId: VAULT, ...request });
    const { data, error } = answer as { data: unknown; error?: { message: string } };
    return error ? error.message : data;
  };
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

function bind(token: ServiceToken, service: object): void {
  DIContainer.getInstance().rebind(token, service as never, { type: "singleton" });
}
