import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { ContextPackageEvents } from "../../../../../shared/channels/context-packages.ts";
import { VaultEventType } from "../../../../../shared/channels/vault.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext, userContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import { type Caller, USER, VAULT } from "../../block-navigation/testing/start-vault-actions.ts";
import { ContextPackageSubsystem } from "../context-package-subsystem.ts";

interface Outcome {
  readonly jobId: string;
  readonly packageId: string;
  readonly status: string;
}

/** Starts the packages of a user with one vault, which has a datastore of notes. */
export async function startContextPackages() {
  vi.stubEnv("TEST_HARNESS", "true");
  const dbInfra = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), dbInfra);
  await initializeVaultDatabase(api, VAULT);
  const vault = api.vault(VAULT);
  const actions = new ActionRegistry();
  DIContainer.getInstance().bind(ServiceTokens.ActionRegistry, actions, { type: "singleton" });
  const eventBus = new CentralEventBus();
  const dataPath = tempFolder();
  const subsystem = new ContextPackageSubsystem(eventBus, {
    dbInfra,
    contextService: { getActiveUserContext: async () => userContext(VAULT) },
    resolveVaultDataPath: async () => dataPath,
  });
  await subsystem.initialize();
  onTestFinished(async () => {
    await subsystem.shutdown();
    DIContainer.getInstance().reset();
  });

  const datasource = addRow(vault, "datasource", { name: "files" });
  const addDatastore = (values: object = {}) => addRow(vault, "datastore", { datasource, ...values });
  const notes = addDatastore({ name: "Notes" });

  /** Answers the action's output, or the message of its failure. */
  // biome-ignore lint/suspicious/noExplicitAny: each action has an output of its own.
  async function ask(verb: string, request: object, { ctx, surface }: Caller = USER): Promise<any> {
    const input = { vaultId: VAULT, ...request };
    const result = await actions.invoke(`context.package.${verb}`, input, ctx, { surface });
    return result.success ? result.data : result.error.message;
  }

  return {
    addDatastore,
    ask,
    eventBus,
    notes,
    subsystem,
    vault,
    packagesFolder: join(dataPath, ".kestrune/context-packages"),
    addBlock: (content: string, values: object = {}) =>
      addRow(vault, "block", { content, source_uid: content.slice(0, 20), datastore: notes, ...values }),
    selectVault: () => subsystem.publish(VaultEventType.VAULT_SELECTED, { vault: { id: VAULT } }),
    /** Answers how the job ended. */
    async generate(request: object): Promise<Outcome> {
      const { promise, resolve } = Promise.withResolvers<Outcome>();
      eventBus.subscribe(ContextPackageEvents.JOB_FINALIZED, ({ data }) => resolve(data as Outcome));
      await ask("generate", request);
      return await promise;
    },
  };
}
