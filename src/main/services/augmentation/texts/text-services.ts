import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import type { ActionWorkStore } from "../../action-registry/work/action-work-store.ts";
import type { ProviderManager } from "../../agent/providers/provider-manager.ts";
import type { ModelExpenses } from "../../agent/usage/model-expenses.ts";
import type { LocalTextEngineParts } from "./engines/local-text-engine.ts";

/** What texts are derived with. Everything is asked for at its use, since it can come late or change. */
export interface TextServices extends Pick<LocalTextEngineParts, "createUtilityService"> {
  /** Fails for a vault that is gone or about to go. */
  readonly openVault: (vaultId: string) => Promise<() => QueryConnection>;
  readonly getActiveVaultId: () => string | undefined;
  readonly getUserId: () => string | undefined;
  readonly getSettingsStorage: () => Pick<SettingsStorage, "getUserSettings"> | undefined;
  readonly getWorkerPool: () => Pick<WorkerPoolSubsystem, "runTask"> | undefined;
  /** The records of what is done in the background. */
  readonly getJobs: () => Pick<ActionWorkStore, "getJob" | "listJobs" | "updateJob"> | undefined;
  readonly getProviders: () => Promise<TextProviders | undefined>;
  readonly openExpenses: () => Pick<ModelExpenses, "begin" | "getRunBudget" | "setAside">;
  readonly getConfigFolder: () => string;
  /** Has the window read a vault's blocks again. */
  readonly publishBlocksInvalidation: (vaultId: string) => void;
  readonly eventBus: Pick<CentralEventBus, "publish">;
  readonly logger: Pick<NamedLogger, "debug" | "info" | "warn">;
}

export type TextProviders = Pick<
  ProviderManager,
  | "ensureProvidersInitialized"
  | "refreshLocalServerModels"
  | "admitPickedModel"
  | "findConfiguredModel"
  | "getProvider"
  | "getModelInfo"
>;
