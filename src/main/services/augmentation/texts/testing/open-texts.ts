import { onTestFinished } from "vitest";
import { ENGINE_PREFERENCE_KEY } from "../../../../../../shared/augmentation/entry-texts.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import { ExecutionContext } from "../../../../database/context/execution-context.ts";
import { InMemoryContextPersistence } from "../../../../database/context/in-memory-context-persistence.ts";
import { userContext } from "../../../../database/testing/test-contexts.ts";
import { addRow, tempVault } from "../../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { ActionRegistry } from "../../../action-registry/action-registry.ts";
import { ActionWorkDescriptorRegistry } from "../../../action-registry/work/action-work-descriptor-registry.ts";
import { ActionWorkRuntime } from "../../../action-registry/work/action-work-runtime.ts";
import { DailySpendTracker } from "../../../agent/budgets/daily-spend-tracker.ts";
import { createTestProviders } from "../../../agent/testing/create-test-providers.ts";
import { ModelServices } from "../../../agent/testing/model-services.ts";
import { ModelExpenses } from "../../../agent/usage/model-expenses.ts";
import type { LocalUtilityRequest } from "../../../local-models/utility/utility-request.ts";
import { DerivedTexts } from "../derived-texts.ts";
import type { EnginePreference } from "../engine-choice.ts";
import { createTextActions, registerTextWork } from "../text-actions.ts";

export const VAULT = "vault-1";

/**
 * A vault with entries, and all that derives texts from them. The model of this computer puts them into capitals, once it
 * is let to.
 */
export async function openTexts({ beforeText = async (_text: string) => {}, limits = {} } = {}) {
  const vault = tempVault();
  const services = await ModelServices.start(() => ({ text: " Written far away. " }));
  // The services are closed when the test that called openTexts finishes, so this has to be called
  // while a test is running.
  onTestFinished(() => services.close());
  const providers = createTestProviders(services);
  const preferences: Record<string, unknown> = { "local-gguf-utility-model-path": "/models/small.gguf" };
  // The settings hold the preferences object itself, not a copy, so what choose writes into it
  // later is there at the next read.
  const settings = { featureFlags: { "local-gguf-utility-enabled": true }, preferences };
  const invalidated: string[] = [];
  const folder = tempFolder();
  const spend = new DailySpendTracker();
  const texts = new DerivedTexts({
    openVault: async () => () => vault,
    getActiveVaultId: () => VAULT,
    getUserId: () => "user-1",
    getSettingsStorage: () => ({ getUserSettings: async () => settings as never }),
    getWorkerPool: () => undefined,
    // The runtime is declared further down. That works because the function is only stored here;
    // calling it before the runtime exists would throw.
    getJobs: () => workRuntime.store,
    getProviders: async () => providers,
    // The limits are handed over as a function that returns the caller's own object, so a test
    // that keeps hold of it can change them midway.
    openExpenses: () => new ModelExpenses({ recordUsage: async () => {} }, spend, () => limits),
    getConfigFolder: () => folder,
    // Each publication adds an entry, so the same vault appears twice after two of them.
    publishBlocksInvalidation: (vaultId) => void invalidated.push(vaultId),
    eventBus: { publish: () => {} },
    logger: OTelLoggerFactory.getLogger("kestrune.test"),
    createUtilityService: () => ({
      generate: async (request) => {
        // Runs before each local text is made and is awaited, so a test can hold the work up here,
        // or make it fail by throwing.
        await beforeText(request.input.text);
        return capitalize(request) as never;
      },
    }),
  });
  const registry = new ActionRegistry();
  const workRuntime = new ActionWorkRuntime({
    descriptorRegistry: new ActionWorkDescriptorRegistry({
      hasAction: (id) => registry.get(id) !== undefined,
    }),
  });
  const parts = { getTexts: async () => texts, workRuntime };
  // Actions come first, as the descriptor registry asks this registry whether an action exists.
  for (const action of createTextActions(parts)) registry.register(action);
  registerTextWork(parts);
  const user = userContext(VAULT).withEnvironment({ activeVaultId: VAULT });

  return {
    vault,
    services,
    spend,
    texts,
    registry,
    workRuntime,
    invalidated,
    user,
    choose: (preference: EnginePreference) =>
      void Object.assign(preferences, { [ENGINE_PREFERENCE_KEY]: preference }),
    addDatastore: (aiAccess = "allowed") =>
      addRow(vault, "datastore", {
        status: "active",
        ai_access: aiAccess,
        datasource: addRow(vault, "datasource", {}),
      }),
    // The values are spread last, so they can replace the content and id_path given here as well
    // as add columns.
    addBlock: (datastore: number, content: string, values: object = {}) =>
      addRow(vault, "block", { datastore, content, id_path: "[]", ...values }),
    /** Asks for an action as the user, and waits for what it leaves to the background. */
    run: async (actionId: string, input: object, ctx = user) => {
      // The result is the one the invocation gave, taken before the queue is drained. For
      // background work, look at the vault or the job instead.
      const result = await registry.invoke(actionId, input, ctx, { surface: "in-app" });
      await workRuntime.drainQueue();
      return result;
    },
    listDerived: () =>
      vault.all<{ content: string; metadata: string }>(
        "SELECT content, metadata FROM block WHERE metadata ->> '$.entity.type' = 'augmentation' ORDER BY _id",
      ),
  };
}

/** The same actor, who may only read these datastores. */
export function narrow(ctx: ExecutionContext, ...datastoreIds: number[]): ExecutionContext {
  // The scope goes into copies of the state and its capabilities, so the context passed in keeps
  // its wider rights.
  const state = ctx.getSnapshot();
  // The scope takes ids as strings, while addDatastore returns numbers. Without any ids the list
  // is empty.
  const datastoreScope: DatastoreScope = {
    source: "request",
    vaultId: VAULT,
    lockSource: "request",
    datastoreIds: datastoreIds.map(String),
  };
  const data = { ...state.capabilities.data, datastoreScope };
  const narrowed = { ...state, capabilities: { ...state.capabilities, data } };
  return new ExecutionContext(new InMemoryContextPersistence(), { publish: () => {} }, narrowed as never, {
    autoPersist: false,
  });
}

function capitalize({ input, taskKind }: LocalUtilityRequest) {
  // The answer depends on the input alone: "far" comes back as "FAR", so a test can tell which
  // text was sent.
  const output = input.text.toUpperCase();
  const run = { requestId: "request-1", taskKind, priority: "foreground", model: null, compatibility: null };
  return { ok: true, ...run, timings: { totalMs: 1 }, warnings: [], output, rawText: output };
}
